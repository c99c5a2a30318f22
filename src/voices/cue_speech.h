// One cue's text as sound: prepared, in pieces where it is long, each piece tried until it is good.
#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "voices/engine.h"

struct CueText {
    int index = 0;
    std::string text;
    double window = 0; // seconds that its speech should fill
};

struct SpokenCue {
    std::vector<float> samples;        // none: nothing of it could be spoken
    double raw_seconds = 0;            // as the model spoke it
    double removed_seconds = 0;        // of its pauses
    std::uint32_t attempts = 0;        // of all pieces
    std::optional<std::uint64_t> seed; // of a cue in one piece
    std::vector<std::string> troubles; // what is missing, and why
};

// Fails when the engine's error ends the whole synthesis, and when it is cancelled.
Result<SpokenCue> speak_cue(const EngineRules& rules, SpeechModel& model, ClonedVoice& voice,
                            const CueText& cue, std::stop_token stop);
