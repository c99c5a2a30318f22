// When the lines of a dub are to be heard, and how long each may take.
#pragma once

#include <limits>
#include <span>
#include <vector>

#include "speech/vad_analyzer.h"
#include "subtitles/srt.h"

inline constexpr double OPEN_END = std::numeric_limits<double>::infinity();

// In seconds of the film.
struct LineRoom {
    double start = 0;      // when its voice begins in the film
    double end = OPEN_END; // where somebody else goes on, or the film ends
    double length = 0;     // that its voice speaks there

    bool exists() const { return end > start; }
};
inline constexpr const char* NO_ROOM = "it begins when the film is over";

// One for each cue. Who begins before a line is over may go on at the same time, as in the film; an
// interjection takes no time from the line that it falls into.
std::vector<LineRoom> find_line_rooms(std::span<const SrtCue> cues, const OnsetMap& onsets = {},
                                      double film_end = OPEN_END);
