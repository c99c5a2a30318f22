// How long after its cue's start each voice began in the film, so that the new one begins there too.
#pragma once

#include <filesystem>
#include <optional>

#include "speech/vad_analyzer.h"

// Reads what analyze_voice_onsets() wrote. Without a usable file speech begins with its cue.
OnsetMap read_voice_onsets(const std::optional<std::filesystem::path>& file);
double lookup_onset(const OnsetMap& onsets, int cue); // 0 where there is none
