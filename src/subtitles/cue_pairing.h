// Which line of the film a translated cue belongs to. Edited projects may have merged, split and added cues
// in one file alone, so that a cue's place says nothing: the two files are laid side by side by their times.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <vector>

#include "projects/project_edit.h"
#include "subtitles/gender_split_map.h"
#include "subtitles/srt.h"

// For each target cue the place, from 0, of the source cue that it translates; nothing for one between the
// lines. The pairs never cross. A translation whose times do not fit the film is paired by place.
std::vector<std::optional<std::size_t>> pair_cues(std::span<const SrtCue> source,
                                                  std::span<const SrtCue> target);

// For each cue of the project's translation: whose speaker and emotion it has. `line` is 0 for a cue of none.
std::vector<CueOrigin> find_cue_lines(const std::filesystem::path& project_folder,
                                      std::span<const SrtCue> target, EditState state = EditState::Edited);
