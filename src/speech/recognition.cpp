#include "speech/recognition.h"

#include <algorithm>
#include <cmath>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "language/chinese.h"
#include "media/audio.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::asr_raw";

fs::path asr_raw_path(const fs::path& srt)
{
    return srt.parent_path() / "asr_raw.json";
}

// The speakers are later found with it. Without it they are found less exactly.
void write_asr_raw(const fs::path& srt, const Speech& speech, const Recognition& heard)
{
    Json segments = Json::array();
    for (const TimedSegment& line : heard.lines)
        segments.push_back(
            {{"start_ms", line.start.count()}, {"end_ms", line.end.count()}, {"text", line.text}});
    Json record = {
        {"engine", heard.engine},
        {"model", heard.model},
        {"language", heard.language},
        {"audio_duration_sec", std::round(speech.seconds() * 1000) / 1000},
        {"created_at", local_rfc3339_text()},
        {"segment_count", segments.size()},
        {"segments", std::move(segments)},
    };
    fs::path file = asr_raw_path(srt);
    if (Result<> written = write_file_atomic(file, pretty_json_text(record)); !written)
        log_warn(LOG, "Failed to write raw segments dump {}: {}", file, written.error());
    else
        log_info(LOG, "Raw segments dumped: {} ({} segments)", file, heard.lines.size());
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

Result<Speech> load_speech(const fs::path& file, std::stop_token stop)
{
    Speech speech{file, TRY(load_analysis_row(file, Speech::SAMPLE_RATE, std::move(stop)))};
    // Reading completes the last block with silence.
    std::vector<float>& samples = speech.samples;
    auto last = std::ranges::find_if(samples.rbegin(), samples.rend(), [](float each) { return each != 0; });
    if (last != samples.rend())
        samples.erase(last.base(), samples.end());
    log_info(LOG, "Audio loaded: {} ({:.1f}s)", file, speech.seconds());
    return speech;
}

Result<std::string> write_recognition(const fs::path& srt, const Speech& speech, const Recognition& heard,
                                      std::string_view wanted)
{
    write_asr_raw(srt, speech, heard);
    std::string language = to_lower(heard.language);
    std::string (*rewrite)(std::string_view) = nullptr;
    if (language.starts_with("zh") || language == "yue") {
        const bool is_traditional = is_traditional_chinese(wanted);
        language = is_traditional ? wanted : "zh";
        rewrite = is_traditional ? to_traditional_chinese : to_simplified_chinese;
    }
    std::vector<SrtCue> cues;
    for (const TimedSegment& line : heard.lines)
        cues.push_back({static_cast<int>(cues.size()) + 1,
                        line.start,
                        line.end,
                        rewrite ? rewrite(line.text) : line.text,
                        {}});
    if (Result<> written = write_srt_file(srt, cues); !written)
        return failure("Failed to write SRT '{}': {}", srt.string(), written.error());
    log_info(LOG, "{} subtitle lines written: {} (language {})", cues.size(), srt, language);
    return language;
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
