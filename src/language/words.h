// Where a text may be cut in two.
#pragma once

#include <string_view>
#include <vector>

// The places, in characters, at which words begin; also in scripts that put no blanks between them. No piece
// that begins there begins with a closing mark.
std::vector<std::size_t> word_starts(std::u32string_view text);
