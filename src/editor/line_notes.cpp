#include "editor/line_notes.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/time.h"
#include "editor/log.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "speakers/speaker.h"
#include "subtitles/gender_split_map.h"

namespace {

constexpr const char* EMOTIONS = "srt/emotions.json";

// By the lines before any was split.
Result<std::map<int, std::string>> read_emotions(const fs::path& project_folder)
{
    std::map<int, std::string> emotions;
    std::optional<Json> rows = TRY(read_json_or_set_aside(project_folder / EMOTIONS));
    if (rows && rows->is_array())
        for (const Json& row : *rows)
            emotions[member_or(row, "index", 0)] = member_or(row, "emotion", "");
    return emotions;
}

// What else was heard in each line, whatever its place was then.
Json emotion_rows(const Json& before, std::span<const SrtCue> lines, const std::vector<std::string>& emotions)
{
    struct Heard {
        double start, end;
        const Json* row;
    };
    std::vector<Heard> heard; // every line looks through all of them
    for (const Json& row : before)
        heard.push_back({member_or(row, "start", 0.0), member_or(row, "end", 0.0), &row});

    Json rows = Json::array();
    for (std::size_t i = 0; i < std::min(lines.size(), emotions.size()); ++i) {
        if (emotions[i].empty())
            continue;
        double start = to_seconds(lines[i].start), end = to_seconds(lines[i].end);
        const double middle = (start + end) / 2;
        auto at = std::ranges::find_if(
            heard, [&](const Heard& each) { return each.start <= middle && middle < each.end; });
        Json row = at == heard.end() ? Json{{"event", ""}, {"lang", ""}} : *at->row;
        row.update({{"index", i + 1}, {"start", start}, {"end", end}, {"emotion", emotions[i]}});
        rows.push_back(std::move(row));
    }
    return rows;
}

Result<> change_speakers(FileChanges& changes, const fs::path& project_folder,
                         const std::vector<std::string>& speakers)
{
    const fs::path file = speaker_analysis_path(project_folder);
    if (is_missing(file))
        return {};
    Json analysis = TRY(read_json_file(file)); // as it is: it may hold more than we know
    if (!analysis.is_object())
        return coded_failure("ERR_PIPELINE_FAILED", "Speaker file is not a JSON object");
    Json& by_line = analysis["segment_speakers"] = Json::object();
    for (std::size_t i = 0; i < speakers.size(); ++i)
        if (!speakers[i].empty())
            by_line[std::to_string(i + 1)] = speakers[i];
    snapshot_pre_edit_file(file);
    changes["srt/speakers.json"] = pretty_json_text(analysis);
    return {};
}

Result<> change_emotions(FileChanges& changes, const fs::path& project_folder, std::span<const SrtCue> lines,
                         const std::vector<std::string>& emotions)
{
    const fs::path file = project_folder / EMOTIONS;
    if (is_missing(file) && std::ranges::all_of(emotions, &std::string::empty))
        return {};
    snapshot_pre_edit_file(file, "[]");
    // A merge forgets what else was heard in its lines; undone, it must not be missing.
    const std::optional<Json> before = TRY(read_json_or_set_aside(file_in_state(file, EditState::Committed)));
    changes[EMOTIONS] = pretty_json_text(emotion_rows(before.value_or(Json::array()), lines, emotions));
    return {};
}

}

Result<LineNotes> read_line_notes(const fs::path& project_folder, std::size_t line_count)
{
    Result<std::optional<SpeakerAnalysis>> found = load_speaker_analysis(project_folder);
    if (!found && found.error().kind == ErrorKind::Unreadable)
        return std::unexpected(found.error());
    if (!found)
        log_warn(EDITOR_LOG, "[Editor] load speaker analysis failed: {}", found.error());
    const SpeakerAnalysis speakers = found && *found ? **found : SpeakerAnalysis();
    std::map<int, std::string> emotions = TRY(read_emotions(project_folder));

    LineNotes notes;
    for (const CueOrigin& origin : TRY(read_cue_origins(project_folder, line_count))) {
        notes.speakers.push_back(origin.speaker.value_or(speakers.speaker_of(origin.line)));
        notes.emotions.push_back(emotions[origin.line]);
    }
    return notes;
}

Result<> change_line_notes(FileChanges& changes, const fs::path& project_folder,
                           std::span<const SrtCue> lines, const LineNotes& before, const LineNotes& now)
{
    if (now == before)
        return {};
    const fs::path map = gender_split_map_path(project_folder);
    const bool places_change = !is_missing(map) || now.speakers.size() != before.speakers.size();
    if (places_change || now.speakers != before.speakers)
        TRY(change_speakers(changes, project_folder, now.speakers));
    if (places_change || now.emotions != before.emotions)
        TRY(change_emotions(changes, project_folder, lines, now.emotions));
    if (!is_missing(map)) {
        snapshot_pre_edit_file(map);
        changes["srt/gender_split_map.json"] = std::nullopt;
    }
    return {};
}
