// What a recogniser heard, and the record that it leaves beside the subtitles.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

struct TimedSegment {
    std::string text;
    std::chrono::milliseconds start{}, end{};

    bool operator==(const TimedSegment&) const = default;
};

// The text in pieces of up to 8 s, as far as it has words, cut where a reader would pause. `time_at` tells
// when a character is spoken, and for the text's size when the last one is over.
std::vector<TimedSegment>
readable_segments(std::u32string_view text,
                  const std::function<std::chrono::milliseconds(std::size_t)>& time_at);

struct AsrEngine {
    std::string_view name;
    std::string_view model;
    std::string_view log_tag;
};

// Writes asr_raw.json, which the speakers are later found with. Problems are only logged.
void write_asr_raw(const std::filesystem::path& srt, const AsrEngine& engine, std::string_view language,
                   double duration, std::span<const TimedSegment> segments);
// Of the subtitles at `srt`; nothing when there is no such record. Segments that lack a member are left out.
Result<std::vector<TimedSegment>> read_asr_raw(const std::filesystem::path& srt);

Result<> write_segments_as_srt(const std::filesystem::path& srt, std::span<const TimedSegment> segments);
