#include "voices/chatterbox/spoken_text.h"

#include <unicode/uchar.h>

#include "base/normal_form.h"
#include "base/text.h"
#include "voices/text_normalizer.h"

namespace {

struct Replacement {
    const char *from, *to;
};
constexpr Replacement PUNCTUATION_REPLACEMENTS[] = {
    // in this order
    {"...", ", "}, {"\u2026", ", "}, {" - ", ", "},    {";", ", "},      {"\u2014", "-"},  {"\u2013", "-"},
    {" ,", ","},   {"\u201C", "\""}, {"\u201D", "\""}, {"\u2018", "\'"}, {"\u2019", "\'"},
};

constexpr std::u32string_view SENTENCE_ENDERS = U".!?-,\u3001\uFF0C\u3002\uFF1F\uFF01";

std::u32string with_single_blanks(std::string_view text)
{
    std::u32string words;
    for (char32_t character : to_code_points(trim(text)))
        if (!is_white_space(character))
            words += character;
        else if (words.back() != ' ')
            words += ' ';
    return words;
}

// Those of a time ("12:30") stay.
void replace_colons(std::u32string& text)
{
    auto is_digit = [&](std::size_t at) {
        return at < text.size() && u_isdigit(static_cast<UChar32>(text[at]));
    };
    for (std::size_t at = 0; at < text.size(); at++)
        if (text[at] == ':' && !(is_digit(at - 1) && is_digit(at + 1)))
            text[at] = ',';
}

std::string normalize_punctuation(std::string_view text)
{
    std::u32string characters = with_single_blanks(text);
    replace_colons(characters);
    std::string plain = to_utf8(characters);
    for (const auto& [from, to] : PUNCTUATION_REPLACEMENTS)
        plain = replace_all(std::move(plain), from, to);
    plain.resize(trim_end(plain).size());
    characters = to_code_points(plain);
    if (characters.empty() || !SENTENCE_ENDERS.contains(characters.back()))
        plain += '.';
    return plain;
}

}

std::string prepare_chatterbox_text(std::string_view text, std::string_view language)
{
    const std::string normalized = normalize_tts_text(text, language);
    return normalized.empty() ? "" : to_nfkd(to_lower(normalize_punctuation(normalized)));
}
