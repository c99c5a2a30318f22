// The cloud voice: the maker's service speaks one text at a time, with a voice of its own or one cloned from
// a recording.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "projects/project_edit.h"
#include "subtitles/srt.h"
#include "voices/clip_timing.h"
#include "voices/spoken_clips.h"
#include "voices/synthesis_outcome.h"

struct CloudVoice {
    std::string token;                              // of the login
    std::string speaker;                            // the service's name for a voice; "": the recording's
    std::optional<std::filesystem::path> reference; // a recording to clone
};

struct ProfessionalRequest {
    std::string text;
    std::string emotion; // "": none
    std::filesystem::path output;
    std::stop_token stop;
};

// What may help after a failure: to ask again, another text, or nothing.
enum class ProfessionalFailure { None, Passing, Text, Service };

struct ProfessionalPace {
    std::chrono::milliseconds between_cues{5000}; // from one request to the next
    std::chrono::milliseconds first_retry{1000};  // then twice as long each time
};

// Writes `output` as a WAV file; up to four attempts.
Result<> call_professional_tts(const CloudVoice& voice, const ProfessionalRequest& request,
                               ProfessionalFailure* why = nullptr, const ProfessionalPace& pace = {});

// With which feeling each cue's line was said in the film; "" where nobody knows. `cues` are all of the
// project's translation.
std::vector<std::string> cue_emotions(const std::filesystem::path& project_folder,
                                      std::span<const SrtCue> cues, EditState state = EditState::Edited);

// For SpokenClips: what tells the voice from others, and what a line's speech depends on.
std::string voice_mark(const CloudVoice& voice);
Json cloud_recipe(const std::string& voice_mark, const std::string& text, const std::string& emotion);

struct ProfessionalJob {
    std::span<const SrtCue> cues;
    std::span<const LineRoom> rooms;       // of each cue
    std::span<const std::string> emotions; // of each cue
    std::filesystem::path clip_folder;     // gets a clip for each cue, and clips_metadata.json
    SpokenClips* spoken = nullptr; // where lines are looked up before they are paid for; null: nowhere
    SynthesisProgress progress;
    std::stop_token stop;
};

struct ProfessionalClips {
    std::vector<ClipTiming> clips; // by their start, paced
    std::uint32_t sample_rate = 0; // 0 when there are none
    std::vector<DroppedCue> dropped;
};

// Speaks cue after cue. One that cannot be spoken is dropped; a service that refuses ends the loop.
Result<ProfessionalClips> professional_cue_loop(const CloudVoice& voice, const ProfessionalJob& job,
                                                const ProfessionalPace& pace = {});
