// Speech to subtitles, with the engine that fits the language.
#pragma once

#include "pipeline/step_context.h"

struct AsrSettings {
    std::string language_hint; // a code, or "auto"
    std::string whisper_model; // "base", "small", "large-v3-turbo"
};
AsrSettings resolve_asr_settings(const Json& project);

// Writes the subtitles and gives the language that was heard. `start` is how far the step is already, in
// percent; the recognition fills the rest.
Result<std::string> run_asr_step(const StepContext& context, const fs::path& audio, const fs::path& subtitles,
                                 const AsrSettings& settings, int start = 0);
