// What a character's script says about the text around it.
#pragma once

#include <string>
#include <string_view>

bool is_chinese_or_kana(char32_t character);
bool contains_chinese_or_kana(std::string_view text);

bool is_hangul(char32_t character);

// Letters of scripts that put no blanks between words: Chinese, Japanese, Thai, Khmer, ...; Korean does.
bool is_written_without_blanks(char32_t character);

// Letters and digits alone, in lower case: the same words however they are written.
std::u32string plain_letters(std::string_view text);
