// One track out of the clips of several people: each at its own time, also over those of others.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "subtitles/srt.h"

struct SpeakerClip {
    std::filesystem::path file;    // a WAV file
    double start = 0, seconds = 0; // on the track
    std::string speaker;
    SrtCue line; // that it says
    float gain = 1;
};

// Sorts the clips by their start. Nobody says two sentences at once: a clip waits for the previous one of its
// speaker.
void take_turns(std::vector<SpeakerClip>& clips);

// The lines at the times when they are heard.
std::vector<SrtCue> heard_lines(std::span<const SpeakerClip> clips);

// Brings quiet speakers near the loudest one, by their clips' `gain`.
void level_speakers(std::span<SpeakerClip> clips);

// One channel of 16 bits at the first clip's rate. Holds ten seconds in memory at a time.
Result<> merge_clips_with_timing(std::span<const SpeakerClip> clips, const std::filesystem::path& track);
