// The lines that the editor shows: one list for the film's own language, one for the translation. A line's
// text, times, speaker and emotion belong together; its place in the list is all that identifies it on disk.
//
//     {"index": 7, "start": "00:00:01,000", "end": "00:00:02,500", "text": "Hi.",
//      "speaker": "SPEAKER_00", "emotion": "happy", "segment": 7}
//
// The last three are there in the film's own language alone. `segment` is the line's place before any was
// split between two voices.
#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"
#include "base/result.h"

// `track` is "source" or "target"; the edited translation counts before the committed one.
Result<JsonRecord> load_subtitles(const std::string& project_id, const std::string& track);

// Replaces the whole list. "both" takes {"source": [...], "target": [...]}, for changes that reach into both:
// they happen together or not at all. When no line has a member "speaker" ("emotion"), those on disk stay.
Result<JsonRecord> save_subtitles(const std::string& project_id, const std::string& track,
                                  const Json& entries);

// Makes a file of the user's the translation, also for what was committed.
Result<> import_subtitles(const std::string& project_id, const std::filesystem::path& file);

// One line given to another speaker; `segment` as above.
Result<> set_segment_speaker(const std::string& project_id, std::int32_t segment, const std::string& speaker);

Result<JsonRecord> load_emotions(const std::string& project_id);
Result<JsonRecord> save_emotions(const std::string& project_id, const Json& emotions);

// How the lines of the translation were spoken, by their index.
Result<JsonRecord> get_clips_metadata(const std::string& project_id);
