// The two lists of lines while they are edited, and the record of how those of the translation were spoken.
#pragma once

#include <filesystem>
#include <span>

#include "projects/file_changes.h"
#include "projects/project_edit.h"
#include "subtitles/srt.h"

enum class Track { Source, Target };

// How the lines of the translation were spoken, by their places; in the project's folder.
inline constexpr const char* CLIP_TIMINGS = "voice/clips/clips_metadata.json";

// In the film's own language: corrected, or as recognised. It may be missing.
std::filesystem::path source_file(const std::filesystem::path& project_folder);
// What is said instead: the edited translation, else the committed one. It may be missing; a remix says the
// film's own words then.
std::filesystem::path target_file(const EditedProject& project);

// Whatever their places.
bool is_same_line(const SrtCue& one, const SrtCue& other);

// Adds what has to be written so that these are the lines. A line that changed, or changed its place, is no
// longer one whose speech is known.
Result<> change_target(FileChanges& changes, const EditedProject& project, std::span<const SrtCue> lines);
