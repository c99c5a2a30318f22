// The editor's lines as its page knows them:
//
//     {"index": 7, "start": "00:00:01,000", "end": "00:00:02,500", "text": "Hi.",
//      "speaker": "SPEAKER_00", "emotion": "happy", "segment": 7}
//
// The last three are there in the film's own language alone; null: not known.
#pragma once

#include "base/json.h"
#include "editor/subtitle_lines.h"

JsonRecord line_entries(const std::vector<EditedLine>& lines);

// `track` is "source" or "target"; "both" takes {"source": [...], "target": [...]}.
Result<EditedSubtitles> read_subtitles(const std::string& track, const Json& entries);
Result<Track> read_track(const std::string& track);
