// Hearing single lines: as the film says them, and as the dub does or will.
//
// A clip is made once and kept in the project. It belongs to a line for as long as the line's text, times and
// speaker stay what they were: whoever changes them removes the clips, and a clip that was being made
// meanwhile is not stored.
#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>

#include "base/result.h"

struct LineClip {
    std::filesystem::path file; // its place, whether it is there or not
    bool exists = false;
    ErrorText error = {}; // why the film's own sound could not be cut
};

// `index` is the line's place in its own subtitles, from 1.
Result<LineClip> get_original_clip(const std::string& project_id, std::int32_t index,
                                   std::stop_token stop = {});
// Out of the dub, unless the line changed since it was spoken.
Result<LineClip> get_dubbed_clip(const std::string& project_id, std::int32_t index,
                                 std::stop_token stop = {});

// Speaks the line as it stands in the editor, with the voice that its speaker has in the dub. Gives the clip.
Result<std::filesystem::path> speak_line(const std::string& project_id, std::int32_t index,
                                         std::stop_token stop = {});

// Loads ahead of time what speak_line() needs. False: a project is processed, and the memory is left to that.
Result<bool> preload_speech(const std::string& project_id, std::stop_token stop = {});
Result<> release_speech();
