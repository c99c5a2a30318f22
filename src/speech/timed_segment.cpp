#include "speech/timed_segment.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "language/words.h"
#include "subtitles/srt.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::asr_raw";
constexpr std::chrono::milliseconds LONGEST_SUBTITLE{8000};

fs::path asr_raw_path(const fs::path& srt)
{
    return srt.parent_path() / "asr_raw.json";
}

Result<TimedSegment> read_segment(const Json& json)
{
    TimedSegment segment;
    segment.text = TRY(required_member<std::string>(json, "text"));
    segment.start = std::chrono::milliseconds(TRY(required_member<std::int64_t>(json, "start_ms")));
    segment.end = std::chrono::milliseconds(TRY(required_member<std::int64_t>(json, "end_ms")));
    return segment;
}

}

std::vector<TimedSegment>
readable_segments(std::u32string_view text,
                  const std::function<std::chrono::milliseconds(std::size_t)>& time_at)
{
    const std::chrono::milliseconds start = time_at(0), end = time_at(text.size());
    const auto pieces = static_cast<std::size_t>((end - start + LONGEST_SUBTITLE - 1ms) / LONGEST_SUBTITLE);
    std::vector<std::size_t> cut;
    if (pieces > 1)
        cut = likely_cuts(text, std::vector{text.size() / pieces}, word_starts(text).size() / (pieces + 1));
    if (cut.empty())
        return {{std::string(trim(to_utf8(text))), start, end}};
    std::vector<TimedSegment> segments = readable_segments(text.substr(0, cut[0]), time_at);
    std::ranges::move(readable_segments(text.substr(cut[0]),
                                        [&](std::size_t character) { return time_at(cut[0] + character); }),
                      std::back_inserter(segments));
    return segments;
}

void write_asr_raw(const fs::path& srt, const AsrEngine& engine, std::string_view language, double duration,
                   std::span<const TimedSegment> segments)
{
    Json entries = Json::array();
    for (const TimedSegment& segment : segments)
        entries.push_back(
            {{"start_ms", segment.start.count()}, {"end_ms", segment.end.count()}, {"text", segment.text}});
    Json record = {
        {"engine", engine.name},
        {"model", engine.model},
        {"language", language},
        {"audio_duration_sec", std::round(duration * 1000) / 1000},
        {"created_at", local_rfc3339_text()},
        {"segment_count", segments.size()},
        {"segments", std::move(entries)},
    };
    fs::path file = asr_raw_path(srt);
    if (Result<> written = write_file_atomic(file, pretty_json_text(record)); !written)
        log_warn(LOG, "{} Failed to write raw segments dump {}: {}", engine.log_tag, file, written.error());
    else
        log_info(LOG, "{} Raw segments dumped: {} ({} segments)", engine.log_tag, file, segments.size());
}

Result<std::vector<TimedSegment>> read_asr_raw(const fs::path& srt)
{
    std::vector<TimedSegment> segments;
    if (!path_exists(asr_raw_path(srt)))
        return segments;
    const Json record = TRY(read_json_file(asr_raw_path(srt)));
    const auto entries = TRY(required_member<std::vector<Json>>(record, "segments"));
    for (const Json& entry : entries)
        if (Result<TimedSegment> segment = read_segment(entry))
            segments.push_back(std::move(*segment));
    if (segments.empty() && !entries.empty())
        return failure("{} segments, none of them carrying start_ms/end_ms/text", entries.size());
    return segments;
}

Result<> write_segments_as_srt(const fs::path& srt, std::span<const TimedSegment> segments)
{
    std::vector<SrtCue> cues;
    for (const TimedSegment& segment : segments)
        cues.push_back({static_cast<int>(cues.size()) + 1, segment.start, segment.end, segment.text, {}});
    if (Result<> written = write_srt_file(srt, cues); !written)
        return failure("Failed to write SRT '{}': {}", srt.string(), written.error());
    return {};
}
