#include "language/source_language.h"

#include <algorithm>
#include <vector>

#include <unicode/uscript.h>

#include "base/log.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

struct Script {
    const char* name;
    const char* language;
    double least_share; // of all letters that are counted
    std::vector<std::pair<char32_t, char32_t>> ranges;
    int count = 0;
};

}

std::optional<std::string> infer_source_language(std::string_view text)
{
    // In this order: Japanese holds Chinese characters too.
    Script scripts[] = {
        {"Japanese", "ja", 0.1, {{0x3040, 0x30FF}}},
        {"Korean", "ko", 0.1, {{0xAC00, 0xD7AF}, {0x1100, 0x11FF}}},
        {"CJK", "zh", 0.1, {{0x4E00, 0x9FFF}, {0x3400, 0x4DBF}}},
        {"Cyrillic", "ru", 0.1, {{0x0400, 0x04FF}}},
        {"Arabic", "ar", 0.1, {{0x0600, 0x06FF}, {0x0750, 0x077F}, {0xFB50, 0xFDFF}, {0xFE70, 0xFEFF}}},
        {"Thai", "th", 0.1, {{0x0E00, 0x0E7F}}},
        {"Greek", "el", 0.1, {{0x0370, 0x03FF}}},
        {"Hebrew", "he", 0.1, {{0x0590, 0x05FF}}},
        {"Latin", "en", 0.3, {{'A', 'Z'}, {'a', 'z'}}},
    };
    int total = 0;
    for (char32_t character : to_code_points(text))
        for (Script& script : scripts)
            for (auto [first, last] : script.ranges)
                if (character >= first && character <= last) {
                    script.count++;
                    total++;
                }
    if (total == 0)
        return {};
    for (const Script& script : scripts)
        if (script.count >= script.least_share * total) {
            log_info(LOG, "[Pipeline] Inferred source language as {} from subtitle text ({} ratio {:.0f}%)",
                     script.language, script.name, script.count * 100.0 / total);
            return script.language;
        }
    log_warn(LOG, "[Pipeline] Could not infer source language from subtitle text");
    return {};
}

bool is_written_in(std::string_view text, std::string_view language)
{
    UScriptCode scripts[8];
    UErrorCode error = U_ZERO_ERROR;
    const int count = uscript_getCode(std::string(language).c_str(), scripts, std::size(scripts), &error);
    std::u32string letters = to_code_points(text);
    std::erase_if(letters, [](char32_t c) { return !is_alphabetic(c); });
    if (U_FAILURE(error) || count < 1 || letters.empty())
        return true; // nothing speaks against it
    return std::ranges::any_of(letters, [&](char32_t c) {
        return std::any_of(scripts, scripts + count, [&](UScriptCode script) {
            return uscript_hasScript(static_cast<UChar32>(c), script);
        });
    });
}
