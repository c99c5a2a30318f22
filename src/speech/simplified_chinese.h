// Traditional Chinese characters as simplified ones.
#pragma once

#include <string>
#include <string_view>

std::string to_simplified_chinese(std::string_view text);
