// Speaking a subtitle file with a local engine: each cue becomes a clip, the clips become a track.
#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "voices/engine.h"
#include "voices/line_room.h"
#include "voices/spoken_clips.h"
#include "voices/synthesis_outcome.h"

struct SynthesisRequest {
    std::filesystem::path subtitles;
    std::filesystem::path output; // the track, a WAV file
    std::filesystem::path model_folder;
    // The voice to speak with; nothing: the project's own vocals, or else its sound.
    std::optional<std::filesystem::path> reference;
    // Speaks this cue alone: no pacing, no track, and the outcome's audio is the clip.
    std::optional<int> only_cue;
    // Keeps "clip_0007.wav" and clips_metadata.json there. Without it no clip stays.
    std::optional<std::filesystem::path> clip_folder;
    std::vector<LineRoom> rooms;   // of each cue; none: as the cues' own times leave it
    std::string language;          // "en", "zh-CN"
    SpokenClips* spoken = nullptr; // where lines are looked up before they are spoken; null: nowhere
    SynthesisProgress progress;
    // Asked before each cue, piece and attempt; the call ends with user_cancelled_error().
    std::stop_token stop;
};

// Blocks, for hours where the film is long. A cue that cannot be spoken is listed and leaves its time silent.
Result<SynthesisOutcome> synthesize_srt(SpeechEngine& engine, const SynthesisRequest& request);

// Loads the model ahead of the first cue.
Result<> preload_engine(SpeechEngine& engine, const std::filesystem::path& model_folder);
// Gives its memory back.
Result<> release_engine(SpeechEngine& engine);
