// Which characters of a subtitle line were spoken when: the lines are joined from what the recogniser heard
// piece by piece, and the pieces have times.
#pragma once

#include <chrono>
#include <span>
#include <vector>

#include "speech/timed_segment.h"
#include "subtitles/srt.h"

struct SpokenSpan {
    std::chrono::milliseconds start{}, end{};
    std::size_t from = 0, to = 0; // characters of the line; `to` lies behind the last

    bool operator==(const SpokenSpan&) const = default;
};

// One list for each line, in the order of its text. Empty from where a text was changed by hand on.
std::vector<std::vector<SpokenSpan>> align_chunks_to_lines(std::span<const SrtCue> lines,
                                                           std::span<const TimedSegment> chunks);
