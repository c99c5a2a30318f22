#include "commands/editor_lines.h"

#include "base/error_text.h"

namespace {

constexpr const char* PARSE = "ERR_SUBTITLE_PARSE";

std::optional<std::string> read_note(const Json& entry, const char* key)
{
    return entry.contains(key) ? std::optional(member_or(entry, key, "")) : std::nullopt;
}

Result<std::vector<EditedLine>> read_entries(const Json& entries)
{
    if (!entries.is_array())
        return coded_failure(PARSE, "The subtitles are no list of lines");
    std::vector<EditedLine> lines;
    for (const Json& entry : entries) {
        auto start = parse_srt_timestamp(member_or(entry, "start", "00:00:00,000"));
        auto end = parse_srt_timestamp(member_or(entry, "end", "00:00:00,000"));
        if (!start || !end)
            return coded_failure(PARSE, "Line {}: {}", lines.size() + 1, start ? end.error() : start.error());
        lines.push_back({.cue = {.start = *start, .end = *end, .text = member_or(entry, "text", "")},
                         .speaker = read_note(entry, "speaker"),
                         .emotion = read_note(entry, "emotion")});
    }
    return lines;
}

}

JsonRecord line_entries(const std::vector<EditedLine>& lines)
{
    JsonRecord entries = JsonRecord::array();
    for (const EditedLine& line : lines) {
        JsonRecord& entry = entries.emplace_back(JsonRecord{{"index", line.cue.index},
                                                            {"start", format_srt_timestamp(line.cue.start)},
                                                            {"end", format_srt_timestamp(line.cue.end)},
                                                            {"text", line.cue.text}});
        for (const auto& [key, note] : {std::pair{"speaker", line.speaker}, {"emotion", line.emotion}})
            if (note)
                entry[key] = note->empty() ? JsonRecord() : JsonRecord(*note);
        if (line.segment)
            entry["segment"] = *line.segment;
    }
    return entries;
}

Result<Track> read_track(const std::string& track)
{
    if (track != "source" && track != "target")
        return coded_failure(PARSE, "Invalid srt_type");
    return track == "source" ? Track::Source : Track::Target;
}

Result<EditedSubtitles> read_subtitles(const std::string& track, const Json& entries)
{
    EditedSubtitles subtitles;
    if (track == "both") {
        subtitles.source = TRY(read_entries(member_or(entries, "source", Json())));
        subtitles.target = TRY(read_entries(member_or(entries, "target", Json())));
        return subtitles;
    }
    const Track only = TRY(read_track(track));
    (only == Track::Source ? subtitles.source : subtitles.target) = TRY(read_entries(entries));
    return subtitles;
}
