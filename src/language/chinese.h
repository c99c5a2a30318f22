// Chinese is written with simplified or with traditional characters. What is in the right script already
// stays, so that a text may mix them.
#pragma once

#include <string>
#include <string_view>

std::string to_simplified_chinese(std::string_view text);
std::string to_traditional_chinese(std::string_view text); // as in Taiwan

// Of a language code: true for "zh-TW", "zh-Hant" and "zh-HK".
bool is_traditional_chinese(std::string_view language);
