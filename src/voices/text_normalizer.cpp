#include "voices/text_normalizer.h"

#include <algorithm>
#include <stdexcept>

#include "base/log.h"
#include "base/text.h"
#include "language/scripts.h"
#include "voices/expressions.h"
#include "voices/routing.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::wetext_normalizer";
constexpr std::size_t LONGEST = 4000; // bytes; no engine speaks so much at once

// The one that reads the text; none for other languages, and for a line in another script than its
// language's.
const Grammar* find_grammar(std::string_view text, std::string_view language)
{
    const std::string base = base_language(language);
    const bool has_chinese = contains_chinese_or_kana(text);
    if (base == "en" && !has_chinese)
        return &english_grammar();
    if (base == "zh" && (has_chinese || std::ranges::none_of(to_code_points(text), is_alphabetic)))
        return &chinese_grammar();
    return nullptr;
}

}

std::string normalize_tts_text(std::string_view text, std::string_view language)
{
    try {
        const Grammar* grammar = text.size() > LONGEST ? nullptr : find_grammar(text, language);
        if (grammar)
            return grammar->speak(text);
    } catch (const std::exception& error) {
        log_debug(LOG, "[Wetext] Normalization failed for text, returning original: {}", error.what());
    }
    return std::string(text);
}
