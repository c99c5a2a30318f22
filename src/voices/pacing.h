// Fits clips into their lines' room, by speaking faster: up to 1.5 times, never slower.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "voices/clip_timing.h"

struct PacingSummary {
    std::size_t clips = 0;     // that could be read
    double base_rate = 1;      // of the whole track, which keeps speech from falling behind its cues
    std::size_t paced = 0;     // clips that are to be faster than natural
    std::size_t capped = 0;    // and those among them that would have to be faster still
    double speech_seconds = 0; // at natural speed
};

// For the lines of one voice. Sorts the clips by their start, rewrites the files of those that are too long,
// and notes what it did. Works on all processors. Fails when a clip cannot be written; some of the others are
// done then.
Result<PacingSummary> pace_clips(std::vector<ClipTiming>& clips, std::uint32_t sample_rate);

// For a line that is spoken alone: notes its timing and leaves the sound as it is.
void read_preview_clip(std::span<ClipTiming> clips, std::uint32_t sample_rate);
