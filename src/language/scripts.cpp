#include "language/scripts.h"

#include <algorithm>

#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include "base/text.h"

bool is_chinese_or_kana(char32_t character)
{
    const auto c = static_cast<UChar32>(character);
    // Some marks belong to these scripts as well.
    return is_alphabetic(character) &&
           (uscript_hasScript(c, USCRIPT_HAN) || uscript_hasScript(c, USCRIPT_HIRAGANA) ||
            uscript_hasScript(c, USCRIPT_KATAKANA));
}

bool contains_chinese_or_kana(std::string_view text)
{
    return std::ranges::any_of(to_code_points(text), is_chinese_or_kana);
}

bool is_hangul(char32_t character)
{
    return uscript_hasScript(static_cast<UChar32>(character), USCRIPT_HANGUL) && is_alphabetic(character);
}

bool is_written_without_blanks(char32_t character)
{
    return is_chinese_or_kana(character) ||
           u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_LINE_BREAK) == U_LB_COMPLEX_CONTEXT;
}

std::u32string plain_letters(std::string_view text)
{
    std::u32string letters = to_code_points(to_lower(text));
    std::erase_if(letters, [](char32_t c) { return !is_alphanumeric(c); });
    return letters;
}
