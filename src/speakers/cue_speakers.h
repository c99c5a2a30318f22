// Who speaks the lines of a translation, however its lines were merged, split or added since.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "speakers/speaker.h"
#include "subtitles/cue_pairing.h"

// One label for each cue; empty where nobody knows.
Result<std::vector<std::string>> find_cue_speakers(const std::filesystem::path& project_folder,
                                                   std::span<const SrtCue> target,
                                                   EditState state = EditState::Edited);

// Which cues the user gave to somebody else than was heard. `speakers`: one label for each cue, as above.
std::vector<bool> find_corrected_cues(std::span<const SrtCue> cues, std::span<const std::string> speakers,
                                      const SpeakerAnalysis& analysis);
