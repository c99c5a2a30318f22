// What every way of speaking a subtitle file hands back, whoever spoke it.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

using SynthesisProgress = std::function<void(int percent)>; // called on the thread that speaks

// For one of several speakers who speak one after the other: reports their progress as part of the whole.
SynthesisProgress speaker_progress(SynthesisProgress whole, int speaker, int speaker_count);

// A cue that has no sound, or not all of it.
struct DroppedCue {
    int index = 0; // its place in the subtitle file, from 1
    std::string reason;
};
JsonRecord to_json(const DroppedCue& cue);

// The code of the error when a file was read and nothing of it could be spoken.
inline constexpr const char* NOTHING_SPOKEN = "ERR_NOTHING_SPOKEN";

struct SynthesisOutcome {
    std::filesystem::path audio_path;
    std::vector<DroppedCue> dropped_cues;
    std::optional<std::filesystem::path> adjusted_srt_path; // the cues at the times when they are heard
    bool used_fallback = false; // another engine had to speak than the language's own
};

// One short text for logs and messages, which names the first three reasons.
std::string summarize_unvoiced_cues(std::span<const DroppedCue> dropped);
