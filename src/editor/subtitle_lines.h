// The lines that the editor shows: one list for the film's own language, one for the translation. A line's
// text, times, speaker and emotion belong together; its place in the list is all that identifies it on disk.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "editor/line_files.h"

struct EditedLine {
    SrtCue cue;
    // In the film's own language alone. An empty text: not known.
    std::optional<std::string> speaker, emotion;
    std::optional<int> segment; // the line's place before any was split between two voices
};

// Nothing when there are no such subtitles. The edited translation counts before the committed one.
Result<std::optional<std::vector<EditedLine>>> load_subtitles(const std::string& project_id, Track track);

// Changes that reach into both lists happen together or not at all.
struct EditedSubtitles {
    std::optional<std::vector<EditedLine>> source, target; // nothing: they stay
};
// Replaces whole lists; how many clips of lines were deleted. When no line has a speaker (an emotion), not
// even an empty one, those on disk stay.
Result<int> save_subtitles(const std::string& project_id, const EditedSubtitles& subtitles);

// Makes a file of the user's the translation, also for what was committed.
// Answers how many of its cues could not be read.
Result<int> import_subtitles(const std::string& project_id, const std::filesystem::path& file);

// One line given to another speaker; `segment` as above.
Result<> set_segment_speaker(const std::string& project_id, std::int32_t segment, const std::string& speaker);

// emotions.json, whatever it holds.
Result<Json> load_emotions(const std::string& project_id);
Result<> save_emotions(const std::string& project_id, const Json& emotions);

// How the lines of the translation were spoken, by their index.
Result<Json> get_clips_metadata(const std::string& project_id);
