// Which cues came out of one line. The translation may split a line that a woman and a man share, so that
// each gets a voice; the project's srt/gender_split_map.json then says which cues those are.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

struct CueOrigin {
    int line = 0;                       // its place, from 1, before any line was split: speakers go by it
    int part = 0;                       // its place, from 0, among the parts of that line
    std::optional<std::string> speaker; // of a part: the line's speaker and "__MALE" or "__FEMALE"

    bool operator==(const CueOrigin&) const = default;
};

// For each cue of original.srt and target.srt, in order. A map that was made for another number of cues
// counts as none; then every cue is a line of its own. Fails when it cannot be read just now.
Result<std::vector<CueOrigin>> read_cue_origins(const std::filesystem::path& project_folder,
                                                std::size_t cue_count);
// The same from any copy of the map.
Result<std::vector<CueOrigin>> read_cue_origins_from(const std::filesystem::path& map, std::size_t cue_count);

// Whoever writes new lines without splitting any removes this file.
std::filesystem::path gender_split_map_path(const std::filesystem::path& project_folder);
