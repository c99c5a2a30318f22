#include "editor/subtitle_lines.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "editor/line_files.h"
#include "editor/line_notes.h"
#include "editor/log.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "projects/project_sync.h"
#include "speakers/speaker.h"
#include "subtitles/gender_split_map.h"

namespace {

constexpr const char* PARSE = "ERR_SUBTITLE_PARSE";

Result<> make_srt_folder(const fs::path& project_folder)
{
    std::error_code error;
    fs::create_directories(srt_dir(project_folder), error);
    if (error)
        return failure("Failed to create srt directory: {}", system_error(error));
    return {};
}

// ---- Lines from the page ----

struct EditedLines {
    std::vector<SrtCue> cues;
    LineNotes notes;
    bool has_speakers = false, has_emotions = false;
};

Result<std::chrono::milliseconds> read_time(const Json& entry, const char* key)
{
    return parse_srt_timestamp(member_or(entry, key, "00:00:00,000"));
}

Result<EditedLines> read_entries(const Json& entries)
{
    if (!entries.is_array())
        return coded_failure(PARSE, "The subtitles are no list of lines");
    EditedLines lines;
    for (const Json& entry : entries) {
        SrtCue cue{.index = static_cast<int>(lines.cues.size()) + 1, .text = member_or(entry, "text", "")};
        Result<std::chrono::milliseconds> start = read_time(entry, "start"), end = read_time(entry, "end");
        if (!start || !end)
            return coded_failure(PARSE, "Line {}: {}", cue.index, start ? end.error() : start.error());
        cue.start = *start;
        cue.end = std::max(*start, *end); // a line that ends before it begins would not be read back
        lines.cues.push_back(std::move(cue));
        lines.notes.speakers.push_back(member_or(entry, "speaker", ""));
        lines.notes.emotions.push_back(member_or(entry, "emotion", ""));
        lines.has_speakers |= entry.contains("speaker");
        lines.has_emotions |= entry.contains("emotion");
    }
    return lines;
}

// ---- The film's own language ----

Result<> change_source(FileChanges& changes, const fs::path& project_folder, EditedLines lines)
{
    const fs::path file = original_srt_path(srt_dir(project_folder));
    snapshot_pre_edit_file(file);
    changes["srt/" + file.filename().string()] = srt_file_text(lines.cues);

    std::size_t count = read_srt_file(source_file(project_folder)).value_or(std::vector<SrtCue>()).size();
    LineNotes before = read_line_notes(project_folder, count);
    if (!lines.has_speakers)
        lines.notes.speakers = before.speakers;
    if (!lines.has_emotions)
        lines.notes.emotions = before.emotions;
    return change_line_notes(changes, project_folder, lines.cues, before, lines.notes);
}

// ---- Saving ----

Result<FileChanges> changes_of(const fs::path& project_folder, const std::string& track, const Json& entries)
{
    bool both = track == "both";
    if (!both && track != "source" && track != "target")
        return coded_failure(PARSE, "Invalid srt_type");
    FileChanges changes;
    std::optional<EditedLines> source, target;
    if (track != "target")
        source = TRY(read_entries(both ? entries.value("source", Json()) : entries));
    if (track != "source")
        target = TRY(read_entries(both ? entries.value("target", Json()) : entries));
    if (source)
        TRY(change_source(changes, project_folder, *std::move(source)));
    if (target)
        change_target(changes, project_folder, target->cues);
    return changes;
}

// Clips go first: one that stayed would be heard for another line.
Result<int> save(const EditedProject& project, const std::string& id, const FileChanges& changes)
{
    int clips = remove_cached_clips(project.folder, id, "save_srt");
    if (Result<> changed = change_files(project.folder, changes); !changed) {
        log_error(EDITOR_LOG, "[Editor] Failed to replace SRT: {}", changed.error());
        return coded_failure(PARSE, "Failed to write subtitle file: {}", changed.error());
    }
    return clips;
}

Json read_or(const fs::path& file, Json otherwise)
{
    if (!path_exists(file))
        return otherwise;
    Result<Json> read = read_json_file(file);
    if (!read)
        log_warn(EDITOR_LOG, "[Editor] Failed to read {}: {}", file.filename().string(), read.error());
    return read.value_or(std::move(otherwise));
}

}

Result<JsonRecord> load_subtitles(const std::string& id, const std::string& track)
{
    if (track != "source" && track != "target")
        return coded_failure(PARSE, "Invalid srt_type");
    const bool is_source = track == "source";
    EditedProject project = TRY(open_edited_project(id));
    const fs::path file = is_source ? source_file(project.folder) : target_file(project.folder);
    if (!path_exists(file))
        return JsonRecord{
            {"success", false}, {"error", "SRT file not found"}, {"entries", JsonRecord::array()}};
    const std::vector<SrtCue> cues = TRY(read_srt_file(file));

    JsonRecord entries = JsonRecord::array();
    for (const SrtCue& cue : cues)
        entries.push_back({{"index", cue.index},
                           {"start", format_srt_timestamp(cue.start)},
                           {"end", format_srt_timestamp(cue.end)},
                           {"text", cue.text}});
    if (is_source) {
        auto text_or_null = [](const std::string& text) {
            return text.empty() ? JsonRecord() : JsonRecord(text);
        };
        const LineNotes notes = read_line_notes(project.folder, cues.size());
        const std::vector<CueOrigin> origins = read_cue_origins(project.folder, cues.size());
        for (std::size_t i = 0; i < cues.size(); ++i) {
            entries[i]["speaker"] = text_or_null(notes.speakers[i]);
            entries[i]["emotion"] = text_or_null(notes.emotions[i]);
            entries[i]["segment"] = origins[i].line;
        }
    }
    return JsonRecord{{"success", true}, {"entries", std::move(entries)}, {"project_id", id}};
}

Result<JsonRecord> save_subtitles(const std::string& id, const std::string& track, const Json& entries)
{
    EditedProject project = TRY(open_edited_project(id));
    TRY(make_srt_folder(project.folder));
    FileChanges changes = TRY(changes_of(project.folder, track, entries));
    int clips = TRY(save(project, id, changes));
    log_project_operation(id, "subtitle_edit", fmt::format("Edited {} subtitles", track));
    return JsonRecord{{"success", true}, {"message", "SRT saved"}, {"clips_removed", clips}};
}

Result<> import_subtitles(const std::string& id, const fs::path& file)
{
    std::vector<SrtCue> cues = TRY(read_srt_file(file));
    if (cues.empty())
        return coded_failure(PARSE, "The file holds no subtitles");
    EditedProject project = TRY(open_edited_project(id));
    TRY(make_srt_folder(project.folder));
    FileChanges changes;
    change_target(changes, project.folder, cues);
    changes["srt/target.srt"] = srt_file_text(cues);
    TRY(save(project, id, changes));
    log_info(EDITOR_LOG, "[Editor] Imported SRT file '{}' into project '{}'", file.string(), id);
    return {};
}

Result<> set_segment_speaker(const std::string& id, std::int32_t segment, const std::string& speaker)
{
    EditedProject project = TRY(open_edited_project(id));
    std::optional<SpeakerAnalysis> analysis = TRY(load_speaker_analysis(project.folder));
    if (!analysis)
        return coded_failure("ERR_PIPELINE_FAILED", "Speaker analysis not yet completed");
    const std::vector<SrtCue> cues =
        read_srt_file(source_file(project.folder)).value_or(std::vector<SrtCue>());
    const std::vector<CueOrigin> origins = read_cue_origins(project.folder, cues.size());
    const LineNotes before = read_line_notes(project.folder, cues.size());
    LineNotes notes = before;
    for (std::size_t i = 0; i < origins.size(); ++i)
        if (origins[i].line == segment)
            notes.speakers[i] = speaker;
    FileChanges changes;
    TRY(change_line_notes(changes, project.folder, cues, before, notes));
    TRY(save(project, id, changes));
    return {};
}

Result<JsonRecord> load_emotions(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    return JsonRecord{{"emotions", read_or(project.folder / "srt/emotions.json", Json::array())}};
}

Result<JsonRecord> save_emotions(const std::string& id, const Json& emotions)
{
    EditedProject project = TRY(open_edited_project(id));
    TRY(make_srt_folder(project.folder));
    const fs::path file = project.folder / "srt/emotions.json";
    snapshot_pre_edit_file(file, "[]");
    if (Result<> written = write_file_atomic(file, pretty_json_text(emotions)); !written)
        return failure("Failed to write emotions.json: {}", written.error());
    log_info(EDITOR_LOG, "[Editor] Saved emotions for project '{}'", id);
    return JsonRecord{{"ok", true}};
}

Result<JsonRecord> get_clips_metadata(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    return JsonRecord{
        {"metadata", read_or(project.folder / "voice/clips/clips_metadata.json", Json::object())}};
}
