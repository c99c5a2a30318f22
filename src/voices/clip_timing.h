// One spoken line as a sound file, and clips_metadata.json, which keeps for each line how it was spoken.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "voices/line_room.h"

// Times are in seconds. The engine fills in what it knows, pacing (pacing.h) what it decides.
struct ClipTiming {
    int index = 0;              // the cue's place in its subtitle file, from 1
    std::filesystem::path path; // one channel of 16 bits
    double start = 0, end = 0;  // of the line's room

    std::optional<double> raw_duration;     // as the model spoke it
    std::optional<double> trimmed_duration; // with its pauses shortened
    std::optional<double> natural_speech;   // before pacing
    std::optional<double> final_duration;   // of the file
    std::optional<std::uint64_t> seed;
    std::optional<std::uint32_t> attempts;
    double speed = 1; // above 1: faster than spoken
    double original_duration = 0;
    double effective_duration = 0;
    std::optional<std::string> wsola; // how it was stretched: "pace", "pace_capped", "none"
};

// For a cue that will be spoken: "clip_0007.wav" in that folder, at natural speed.
ClipTiming new_clip(int cue, const LineRoom& room, const std::filesystem::path& folder);
std::filesystem::path clip_path(const std::filesystem::path& folder, int cue);
double round2(double seconds); // to hundredths

Json serialize_clip_timing(const ClipTiming& clip);

// Merge keeps the rows of the lines that are not in `clips`.
enum class MetadataFile { Replace, Merge };
Result<> write_clips_metadata(const std::filesystem::path& folder, std::span<const ClipTiming> clips,
                              MetadataFile mode);
