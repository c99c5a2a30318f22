#include "translation/glossary_terms.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::translate";

// Scripts whose words stand side by side: any character may begin or end one.
bool has_no_blanks_between_words(char32_t character)
{
    constexpr std::pair<char32_t, char32_t> RANGES[] = {
        {0x0E00, 0x0EFF}, // Thai and Lao
        {0x1000, 0x109F}, // Burmese
        {0x1100, 0x11FF}, // Hangul Jamo: particles follow a Korean word without a blank
        {0x1780, 0x17FF}, // Khmer
        {0x2E80, 0x2EFF}, {0x3000, 0x30FF}, {0x31F0, 0x31FF}, {0x3400, 0x4DBF}, // Chinese and Japanese
        {0x4E00, 0x9FFF}, {0xAC00, 0xD7AF}, {0xF900, 0xFAFF},
    };
    return std::ranges::any_of(
        RANGES, [&](auto range) { return character >= range.first && character <= range.second; });
}

bool is_boundary(char32_t character)
{
    return has_no_blanks_between_words(character) || !(is_alphanumeric(character) || character == '_');
}

bool ends_at_boundary(std::string_view text)
{
    std::size_t last = text.size();
    while (last > 0 && (text[--last] & 0xC0) == 0x80) // within a character
        ;
    return text.empty() || is_boundary(to_code_points(text.substr(last)).front());
}

bool begins_at_boundary(std::string_view text)
{
    return text.empty() || is_boundary(to_code_points(first_characters(text, 1)).front());
}

bool contains_term(std::string_view text, std::string_view term, bool whole_word)
{
    if (term.empty())
        return true;
    for (std::size_t at = text.find(term); at != std::string_view::npos;
         at = text.find(term, at + term.size()))
        if (!whole_word ||
            (ends_at_boundary(text.substr(0, at)) && begins_at_boundary(text.substr(at + term.size()))))
            return true;
    return false;
}

}

bool glossary_term_matches(std::string_view text, std::string_view term, bool case_sensitive, bool whole_word)
{
    return case_sensitive ? contains_term(text, term, whole_word)
                          : contains_term(to_lower(text), to_lower(term), whole_word);
}

void log_missing_terms(std::span<const GlossaryEntry> glossary, std::span<const std::string> sources,
                       std::span<const std::string> translations)
{
    // Lower case is made once, not for each pair of a line and a term: there may be thousands of both.
    std::vector<GlossaryEntry> terms(glossary.begin(), glossary.end());
    std::erase_if(terms,
                  [](const GlossaryEntry& term) { return term.source.empty() || term.target.empty(); });
    for (GlossaryEntry& term : terms)
        if (!term.case_sensitive)
            term = {to_lower(term.source), to_lower(term.target), false, term.whole_word};
    if (terms.empty())
        return;

    for (std::size_t line = 0; line < sources.size(); line++) {
        const std::string source = to_lower(sources[line]), translation = to_lower(translations[line]);
        for (const GlossaryEntry& term : terms)
            if (contains_term(term.case_sensitive ? sources[line] : source, term.source, term.whole_word) &&
                !contains_term(term.case_sensitive ? translations[line] : translation, term.target, false))
                log_warn(LOG, "[Translate] Glossary term '{}' -> '{}' not found in translation: {}",
                         term.source, term.target, translations[line]);
    }
}
