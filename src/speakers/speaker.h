// srt/speakers.json: who speaks when in a project's sound, and who says which subtitle line.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// One person speaking without a break. Turns of several people may overlap.
struct SpeakerTurn {
    double start = 0, end = 0; // seconds from the beginning of the sound
    std::string speaker;       // "SPEAKER_00" is who speaks most

    bool operator==(const SpeakerTurn&) const = default;
};

struct SpeakerAnalysis {
    std::string model;
    std::string analyzed_at; // RFC 3339, local time
    std::string source_audio;
    std::vector<SpeakerTurn> turns;                      // by their start
    std::map<std::string, std::string> segment_speakers; // by the line's place in original.srt, "1" on
    // Who was heard in each line. The user may have given it to somebody else since.
    std::vector<SpeakerTurn> recognized_lines;

    // Empty for a line whose speaker nobody knows.
    std::string speaker_of(int line) const;
};

std::filesystem::path speaker_analysis_path(const std::filesystem::path& project_folder);

// Nothing when the speakers were not searched. A damaged file is a failure and stays as it is.
Result<std::optional<SpeakerAnalysis>> load_speaker_analysis(const std::filesystem::path& project_folder);
// The same from any copy of the file.
Result<std::optional<SpeakerAnalysis>> load_speaker_analysis_from(const std::filesystem::path& file);
Result<> save_speaker_analysis(const std::filesystem::path& project_folder, const SpeakerAnalysis& analysis);

void to_json(JsonRecord& json, const SpeakerAnalysis& analysis); // as the pages get it
