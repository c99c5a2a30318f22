/*
 * Reads and writes a project's record of speakers as JSON. Loading runs from the path through the
 * file's text and a checked parse to a SpeakerAnalysis, and stops at the first failure. A missing
 * file is no failure but an empty optional. Saving starts from the same to_json() that the pages
 * use and adds the recognized lines, which that form leaves out.
 */
#include "speakers/speaker.h"

#include "base/files.h"

namespace {

// A member that may be missing, but is never null.
template <class T>
Result<> read_member(const Json& object, const char* key, T& out)
{
    // A missing key leaves `out` as the caller set it, so the defaults of SpeakerAnalysis stand in
    // for it.
    if (object.contains(key))
        out = TRY(required_member<T>(object, key));
    return {};
}

// The list itself may be missing, but a turn in it must have all three members: one incomplete
// turn fails the whole analysis.
Result<> read_turns(const Json& object, const char* key, std::vector<SpeakerTurn>& out)
{
    std::vector<Json> turns;
    TRY(read_member(object, key, turns));
    for (const Json& turn : turns) {
        SpeakerTurn& read = out.emplace_back();
        read.start = TRY(required_member<double>(turn, "start"));
        read.end = TRY(required_member<double>(turn, "end"));
        read.speaker = TRY(required_member<std::string>(turn, "speaker"));
    }
    return {};
}

JsonRecord turns_json(const std::vector<SpeakerTurn>& turns)
{
    JsonRecord json = JsonRecord::array();
    for (const SpeakerTurn& turn : turns)
        json.push_back({{"start", turn.start}, {"end", turn.end}, {"speaker", turn.speaker}});
    return json;
}

// An empty object gives an empty analysis. Members not named here are passed over, so the next
// save drops them.
Result<SpeakerAnalysis> parse_speaker_analysis(std::string_view text)
{
    const Json json = TRY(parse_json(text, RepeatedKeys::Refuse));
    if (!json.is_object())
        return failure("invalid type: {}, expected a map", describe_json(json));
    SpeakerAnalysis analysis;
    TRY(read_member(json, "model", analysis.model));
    TRY(read_member(json, "analyzed_at", analysis.analyzed_at));
    TRY(read_member(json, "source_audio", analysis.source_audio));
    TRY(read_turns(json, "turns", analysis.turns));
    TRY(read_turns(json, "recognized_lines", analysis.recognized_lines));
    // Begins as an object, so that a missing member passes the check below and the loop finds
    // nothing to read.
    Json speakers = Json::object();
    TRY(read_member(json, "segment_speakers", speakers));
    if (!speakers.is_object())
        return failure("invalid type: {}, expected a map", describe_json(speakers));
    for (const auto& [line, speaker] : speakers.items())
        analysis.segment_speakers[line] = TRY(read_json_as<std::string>(speaker));
    return analysis;
}

}

std::string SpeakerAnalysis::speaker_of(int line) const
{
    auto found = segment_speakers.find(std::to_string(line));
    return found == segment_speakers.end() ? "" : found->second;
}

fs::path speaker_analysis_path(const fs::path& project_folder)
{
    return project_folder / "srt" / "speakers.json";
}

Result<std::optional<SpeakerAnalysis>> load_speaker_analysis(const fs::path& project_folder)
{
    return load_speaker_analysis_from(speaker_analysis_path(project_folder));
}

Result<std::optional<SpeakerAnalysis>> load_speaker_analysis_from(const fs::path& file)
{
    // Asked before reading, because read_file() would turn an absent file into an error.
    if (is_missing(file))
        return std::optional<SpeakerAnalysis>();
    Result<std::string> text = read_file(file);
    if (!text)
        return failure("Failed to read speaker file: {}", text.error());
    Result<SpeakerAnalysis> analysis = parse_speaker_analysis(*text);
    if (!analysis)
        return failure("Failed to parse speaker file: {}", analysis.error());
    return std::optional(*std::move(analysis));
}

Result<> save_speaker_analysis(const fs::path& project_folder, const SpeakerAnalysis& analysis)
{
    // recognized_lines has to be added here, as to_json() omits it. An empty list is not written
    // and loads as empty again.
    Json sorted = Json::parse(json_text(JsonRecord(analysis)));
    if (!analysis.recognized_lines.empty())
        sorted["recognized_lines"] = turns_json(analysis.recognized_lines);
    return write_file_atomic(speaker_analysis_path(project_folder), pretty_json_text(sorted));
}

void to_json(JsonRecord& json, const SpeakerAnalysis& analysis)
{
    json = {{"model", analysis.model},
            {"analyzed_at", analysis.analyzed_at},
            {"source_audio", analysis.source_audio},
            {"turns", turns_json(analysis.turns)},
            {"segment_speakers", analysis.segment_speakers}};
}
