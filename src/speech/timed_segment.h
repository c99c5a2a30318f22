// What was said, and when.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct TimedSegment {
    std::string text;
    std::chrono::milliseconds start{}, end{};

    bool operator==(const TimedSegment&) const = default;
};

// The text in pieces of up to 8 s, as far as it has words, cut where a reader would pause. `time_at` tells
// when a character is spoken, and for the text's size when the last one is over.
std::vector<TimedSegment>
readable_segments(std::u32string_view text,
                  const std::function<std::chrono::milliseconds(std::size_t)>& time_at);
