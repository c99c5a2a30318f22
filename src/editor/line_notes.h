// Who says each line of the film, and how: kept in speakers.json and emotions.json by the lines' places, and
// so written anew whenever the lines change.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "projects/file_changes.h"
#include "subtitles/srt.h"

struct LineNotes { // one text for each line of the source subtitles; empty: not known
    std::vector<std::string> speakers, emotions;

    bool operator==(const LineNotes&) const = default;
};

// Fails when a file cannot be read just now: written back, what is missing would be lost.
Result<LineNotes> read_line_notes(const std::filesystem::path& project_folder, std::size_t line_count);

// Adds what has to be written so that the notes are `now` and belong to `lines`. Where anything differs,
// lines that were split between two voices become lines like all others. Speakers are only kept where they
// were searched.
Result<> change_line_notes(FileChanges& changes, const std::filesystem::path& project_folder,
                           std::span<const SrtCue> lines, const LineNotes& before, const LineNotes& now);
