// A line that a clip is made for, and storing the clip only while the line is still that.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "editor/line_files.h"
#include "pipeline/given_voices.h"
#include "subtitles/srt.h"

struct ClipLine {
    SrtCue cue;
    // Of a dub:
    std::string speaker, emotion; // empty when not known
    Json record;                  // with the pending settings

    bool operator==(const ClipLine& other) const
    {
        return is_same_line(cue, other.cue) && speaker == other.speaker && emotion == other.emotion &&
               has_same_voice(record, other.record, speaker);
    }
};

Result<ClipLine> find_clip_line(const EditedProject& project, Track track, std::int32_t index);
std::filesystem::path clip_of(const std::filesystem::path& project_folder, Track track, std::int32_t index);

// Fails with ERR_LINE_CHANGED when the line is no longer what the clip was made for. Gives the project, still
// held, for what else belongs to the clip.
Result<EditedProject> store_clip(const std::string& project_id, Track track, const ClipLine& line,
                                 const std::filesystem::path& clip);
