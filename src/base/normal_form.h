// Unicode's normal forms: the same letter written in the same way.
#pragma once

#include <string>
#include <string_view>

// A letter and its marks are one character wherever there is one.
std::string to_nfc(std::string_view text);

// Each mark is apart, and what is only another shape of a letter becomes that letter.
std::string to_nfkd(std::string_view text);
