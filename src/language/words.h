// Where a text may be cut.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The places, in characters, at which words begin; also in scripts that put no blanks between them. No piece
// that begins there begins with a closing mark.
std::vector<std::size_t> word_starts(std::u32string_view text);

// One cut near each of `places`, up to `reach` words away: where a sentence ends, else a clause, else between
// words that belong together least. Each piece holds a word; no cuts at all when there are too few.
std::vector<std::size_t> likely_cuts(std::u32string_view text, std::span<const std::size_t> places,
                                     std::size_t reach);

// What lies between the cuts, without blanks at its ends.
std::vector<std::string> cut_text(std::u32string_view text, std::span<const std::size_t> cuts);
