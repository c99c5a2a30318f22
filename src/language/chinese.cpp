#include "language/chinese.h"

#include <algorithm>

#include <opencc.h>
#include <unicode/locid.h>

namespace {

// In traditional text 著 is also the ending of verbs, where simplified text has 着. It stays in these words.
std::string write_verb_endings(std::string text)
{
    constexpr std::string_view ENDING = "著", SIMPLIFIED = "着";
    constexpr std::string_view WORDS[] = {
        "著名", "著作", "著称", "著述", "著录", "著者", "著书立说", "显著",
        "卓著", "昭著", "名著", "原著", "专著", "论著", "编著",     "合著",
        "译著", "巨著", "遗著", "土著", "撰著", "拙著", "新著",     "见微知著",
    };
    for (std::size_t place = 0; (place = text.find(ENDING, place)) != text.npos; place += ENDING.size()) {
        auto stands_here = [&](std::string_view word) {
            const std::size_t before = word.find(ENDING);
            return place >= before && text.compare(place - before, word.size(), word) == 0;
        };
        if (std::ranges::none_of(WORDS, stands_here))
            text.replace(place, ENDING.size(), SIMPLIFIED);
    }
    return text;
}

}

std::string to_simplified_chinese(std::string_view text)
{
    static const opencc::SimpleConverter converter("t2s.json");
    return write_verb_endings(converter.Convert(std::string(text)));
}

std::string to_traditional_chinese(std::string_view text)
{
    static const opencc::SimpleConverter converter("s2tw.json");
    return converter.Convert(std::string(text));
}

bool is_traditional_chinese(std::string_view language)
{
    UErrorCode error = U_ZERO_ERROR;
    icu::Locale locale(std::string(language).c_str());
    locale.addLikelySubtags(error);
    return std::string_view(locale.getLanguage()) == "zh" && std::string_view(locale.getScript()) == "Hant";
}
