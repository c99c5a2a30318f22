// What a dub is spoken with: decided once, before anybody speaks.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "pipeline/step_context.h"
#include "voices/line_room.h"
#include "voices/routing.h"

// How loud the dub's track is made. Another one is heard once the lines are spoken anew.
struct TrackLevel {
    bool is_normalized = true;
    int volume_change = 0; // percent

    bool operator==(const TrackLevel&) const = default;
};
TrackLevel track_level(const Json& project);

struct SpeechPlan {
    fs::path subtitles;                // as they are spoken: a copy that no edit reaches
    std::vector<LineRoom> rooms;       // of each line
    std::string language;              // that is spoken
    const SpeechRoute* route;          // the engine; its tier may be lower than what the project asks for
    int voice_mode = 1;                // 1: the film's own voices; else built-in ones
    std::optional<fs::path> reference; // the one voice for all who have none of their own
    bool lacks_voice = false;          // the project names that voice, and it is not here

    bool clones() const { return voice_mode == 1; }
};

// The film's own voices speak, then.
inline constexpr Shortcoming VOICE_MISSING{"pipeline.tts_synthesis.voice_missing"};
// The quality that was chosen does not speak the language, or its model does not work.
inline constexpr Shortcoming OTHER_ENGINE{"pipeline.tts_synthesis.other_engine"};
inline constexpr Shortcoming LINES_MISSING{"pipeline.tts_synthesis.lines_missing"};

Result<SpeechPlan> plan_speech(const StepContext& context);
