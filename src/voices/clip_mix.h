// One track out of the clips of several people: each at its own time, also over another.
#pragma once

#include <filesystem>
#include <span>
#include <string>

#include "base/result.h"

struct SpeakerClip {
    std::filesystem::path file; // a WAV file
    double start = 0;           // on the track, in seconds
    std::string speaker;
    float gain = 1;
};

// Brings quiet speakers near the loudest one, by their clips' `gain`.
void level_speakers(std::span<SpeakerClip> clips);

// One channel of 16 bits at the first clip's rate. Holds ten seconds in memory at a time.
Result<> merge_clips_with_timing(std::span<const SpeakerClip> clips, const std::filesystem::path& track);
