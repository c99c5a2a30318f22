// Who speaks the lines of a translation, however its lines were merged, split or added since.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "subtitles/cue_pairing.h"

// One label for each cue; empty where nobody knows.
Result<std::vector<std::string>> find_cue_speakers(const std::filesystem::path& project_folder,
                                                   std::span<const SrtCue> target,
                                                   EditState state = EditState::Edited);
