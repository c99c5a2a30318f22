#include "voices/chatterbox/spoken_text.h"

#include <algorithm>

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include "base/text.h"
#include "voices/chatterbox/tokenizer.h"
#include "voices/text_normalizer.h"

namespace {

struct Replacement {
    const char *from, *to;
};
constexpr Replacement PUNCTUATION_REPLACEMENTS[] = {
    // in this order
    {"...", ", "},   {"\u2026", ", "}, {":", ","},       {" - ", ", "},    {";", ", "},      {"\u2014", "-"},
    {"\u2013", "-"}, {" ,", ","},      {"\u201C", "\""}, {"\u201D", "\""}, {"\u2018", "\'"}, {"\u2019", "\'"},
};

constexpr std::u32string_view SENTENCE_ENDERS = U".!?-,\u3001\uFF0C\u3002\uFF1F\uFF01";

struct CharacterRange {
    char32_t first, last;
};
// Letters with marks, of other widths, ligatures. Elsewhere this would take away what the script needs.
constexpr CharacterRange FOLDED_RANGES[] = {{0x0100, 0x06FF}, {0x1E00, 0x1EFF}, {0x2000, 0x206F},
                                            {0x2C60, 0x2C7F}, {0xA720, 0xA7FF}, {0xFF01, 0xFF5E}};

std::string without_marks(char32_t character)
{
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* decomposition = icu::Normalizer2::getNFKDInstance(error);
    icu::UnicodeString parts;
    std::string plain;
    if (U_FAILURE(error) || !decomposition->getDecomposition(static_cast<UChar32>(character), parts))
        parts = static_cast<UChar32>(character);
    for (std::int32_t at = 0; at < parts.length(); at = parts.moveIndex32(at, 1))
        if (u_charType(parts.char32At(at)) != U_NON_SPACING_MARK)
            icu::UnicodeString(parts.char32At(at)).toUTF8String(plain);
    return plain;
}

std::string begin_with_capital(std::string_view text)
{
    const std::string_view first = first_characters(text, 1);
    const std::u32string letter = to_code_points(first);
    if (letter.empty() || !u_hasBinaryProperty(static_cast<UChar32>(letter.front()), UCHAR_LOWERCASE))
        return std::string(text);
    return to_upper(first) + std::string(text.substr(first.size()));
}

std::string with_single_blanks(std::string_view text)
{
    std::u32string words;
    for (char32_t character : to_code_points(trim(text)))
        if (!is_white_space(character))
            words += character;
        else if (words.back() != ' ')
            words += ' ';
    return to_utf8(words);
}

}

std::string normalize_chatterbox_punctuation(std::string_view text)
{
    std::string plain = with_single_blanks(begin_with_capital(text));
    for (const auto& [from, to] : PUNCTUATION_REPLACEMENTS)
        plain = replace_all(std::move(plain), from, to);
    plain.resize(trim_end(plain).size());
    const std::u32string characters = to_code_points(plain);
    if (characters.empty() || !SENTENCE_ENDERS.contains(characters.back()))
        plain += '.';
    return plain;
}

std::string fold_to_vocabulary(std::string_view text)
{
    const ChatterboxTokenizer& tokenizer = load_chatterbox_tokenizer();
    std::string folded;
    for (char32_t character : to_code_points(text)) {
        const std::string own = to_utf8({&character, 1});
        const bool is_foldable = std::ranges::any_of(FOLDED_RANGES, [&](CharacterRange range) {
            return character >= range.first && character <= range.last;
        });
        folded += is_foldable && !tokenizer.vocab.contains(own) ? without_marks(character) : own;
    }
    return folded;
}

std::string prepare_chatterbox_text(std::string_view text, std::string_view language)
{
    const std::string normalized = normalize_tts_text(text, language);
    return normalized.empty() ? "" : fold_to_vocabulary(normalize_chatterbox_punctuation(normalized));
}
