/*
 * Searches texts for glossary terms, byte by byte in UTF-8, and looks at the characters beside a
 * hit when whole words are wanted. Both public functions rest on the same search; ignoring case
 * means that text and term are put in lower case before it.
 */
#include "translation/glossary_terms.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "language/scripts.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::translate";

// Judges the character beside a term, not the term itself. Digits and "_" continue a word; blanks
// and punctuation end it.
bool is_boundary(char32_t character)
{
    return is_written_without_blanks(character) ||
           is_hangul(character) || // particles follow a Korean word without a blank
           !(is_alphanumeric(character) || character == '_');
}

bool ends_at_boundary(std::string_view text)
{
    std::size_t last = text.size();
    // Steps back over UTF-8 continuation bytes (10xxxxxx) to the byte that begins the last
    // character.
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
    // One hit inside a longer word does not settle it: "cat" in "concatenate cat" fails at 3,
    // after an "n", and is found at 12.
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
    // An empty term counts as found in every text, so an entry without a source would apply to
    // every line, and one without a target could never be missed.
    std::erase_if(terms,
                  [](const GlossaryEntry& term) { return term.source.empty() || term.target.empty(); });
    for (GlossaryEntry& term : terms)
        if (!term.case_sensitive)
            term = {to_lower(term.source), to_lower(term.target), false, term.whole_word};
    if (terms.empty())
        return;

    // `translations` is read at the places of `sources` and must be at least as long.
    for (std::size_t line = 0; line < sources.size(); line++) {
        const std::string source = to_lower(sources[line]), translation = to_lower(translations[line]);
        // Only the source side heeds `whole_word`. The target may be part of a word, so "Katzen"
        // satisfies "Katze".
        for (const GlossaryEntry& term : terms)
            if (contains_term(term.case_sensitive ? sources[line] : source, term.source, term.whole_word) &&
                !contains_term(term.case_sensitive ? translations[line] : translation, term.target, false))
                log_warn(LOG, "[Translate] Glossary term '{}' -> '{}' not found in translation: {}",
                         term.source, term.target, translations[line]);
    }
}
