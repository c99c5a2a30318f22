#include "editor/subtitle_lines.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "editor/line_files.h"
#include "editor/line_notes.h"
#include "editor/log.h"
#include "editor/open_for_change.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "projects/project_sync.h"
#include "speakers/speaker.h"
#include "subtitles/gender_split_map.h"

namespace {

constexpr const char* PARSE = "ERR_SUBTITLE_PARSE";

// Numbered by their places. One that ends before it begins would not be read back.
std::vector<SrtCue> cues_of(const std::vector<EditedLine>& lines)
{
    std::vector<SrtCue> cues;
    for (const EditedLine& line : lines) {
        SrtCue& cue = cues.emplace_back(line.cue);
        cue.index = static_cast<int>(cues.size());
        cue.end = std::max(cue.start, cue.end);
    }
    return cues;
}

void take_notes(std::vector<std::string>& notes, const std::vector<EditedLine>& lines,
                std::optional<std::string> EditedLine::*note)
{
    if (std::ranges::none_of(lines, [&](const EditedLine& line) { return (line.*note).has_value(); }))
        return;
    notes.clear();
    for (const EditedLine& line : lines)
        notes.push_back((line.*note).value_or(""));
}

Result<> change_source(FileChanges& changes, const fs::path& project_folder,
                       const std::vector<EditedLine>& lines)
{
    const std::vector<SrtCue> cues = cues_of(lines);
    const fs::path file = original_srt_path(srt_dir(project_folder));
    snapshot_pre_edit_file(file);
    changes["srt/" + file.filename().string()] = srt_file_text(cues);

    const std::size_t count = TRY(read_srt_file_if_any(source_file(project_folder))).size();
    const LineNotes before = TRY(read_line_notes(project_folder, count));
    LineNotes notes = before;
    take_notes(notes.speakers, lines, &EditedLine::speaker);
    take_notes(notes.emotions, lines, &EditedLine::emotion);
    return change_line_notes(changes, project_folder, cues, before, notes);
}

// Clips go first: one that stayed would be heard for another line.
Result<int> save(const EditedProject& project, const std::string& id, const FileChanges& changes)
{
    int clips = remove_cached_clips(project.folder, id, "save_srt");
    if (Result<> changed = change_files(project.folder, changes); !changed) {
        log_error(EDITOR_LOG, "[Editor] Failed to replace SRT: {}", changed.error());
        return coded_failure(changed.error().kind, PARSE, "Failed to write subtitle file");
    }
    return clips;
}

// Fails when it cannot be read just now: the page would save what it was given.
Result<Json> read_or(const fs::path& file, Json otherwise)
{
    if (is_missing(file))
        return otherwise;
    Result<Json> read = read_json_file(file);
    if (read)
        return read;
    log_warn(EDITOR_LOG, "[Editor] Failed to read {}: {}", file.filename().string(), read.error());
    if (read.error().kind == ErrorKind::Unreadable)
        return read;
    return otherwise;
}

}

Result<std::optional<std::vector<EditedLine>>> load_subtitles(const std::string& id, Track track)
{
    EditedProject project = TRY(open_edited_project(id));
    const fs::path file = track == Track::Source ? source_file(project.folder) : target_file(project);
    if (is_missing(file))
        return std::nullopt;
    std::vector<SrtCue> cues = TRY(read_srt_file(file));
    std::vector<EditedLine> lines;
    for (SrtCue& cue : cues)
        lines.push_back({std::move(cue)});
    if (track == Track::Source) {
        const LineNotes notes = TRY(read_line_notes(project.folder, lines.size()));
        const std::vector<CueOrigin> origins = TRY(read_cue_origins(project.folder, lines.size()));
        for (std::size_t i = 0; i < lines.size(); ++i) {
            lines[i].speaker = notes.speakers[i];
            lines[i].emotion = notes.emotions[i];
            lines[i].segment = origins[i].line;
        }
    }
    return lines;
}

Result<int> save_subtitles(const std::string& id, const EditedSubtitles& subtitles)
{
    const auto& [source, target] = subtitles;
    EditedProject project = TRY(open_for_change(id));
    TRY(make_folder(srt_dir(project.folder)));
    FileChanges changes;
    if (source)
        TRY(change_source(changes, project.folder, *source));
    if (target)
        TRY(change_target(changes, project, cues_of(*target)));
    int clips = TRY(save(project, id, changes));
    log_project_operation(id, "subtitle_edit",
                          fmt::format("Edited {} subtitles", source && target ? "both"
                                                             : source         ? "source"
                                                                              : "target"));
    return clips;
}

Result<int> import_subtitles(const std::string& id, const fs::path& file)
{
    int left_out = 0;
    std::vector<SrtCue> cues = TRY(read_srt_file(file, &left_out));
    if (cues.empty())
        return coded_failure(PARSE, "The file holds no subtitles");
    std::ranges::stable_sort(cues, {}, &SrtCue::start); // some programs add new lines at the end
    for (std::size_t i = 0; i < cues.size(); i++)
        cues[i].index = static_cast<int>(i) + 1;
    EditedProject project = TRY(open_for_change(id));
    TRY(make_folder(srt_dir(project.folder)));
    FileChanges changes;
    TRY(change_target(changes, project, cues));
    changes["srt/target.srt"] = srt_file_text(cues);
    changes[pre_edit_path(CLIP_TIMINGS)] = std::nullopt; // a discard brings the old lines back no more
    TRY(save(project, id, changes));
    log_info(EDITOR_LOG, "[Editor] Imported SRT file '{}' into project '{}'", file.string(), id);
    return left_out;
}

Result<> set_segment_speaker(const std::string& id, std::int32_t segment, const std::string& speaker)
{
    EditedProject project = TRY(open_for_change(id));
    std::optional<SpeakerAnalysis> analysis = TRY(load_speaker_analysis(project.folder));
    if (!analysis)
        return coded_failure("ERR_PIPELINE_FAILED", "Speaker analysis not yet completed");
    const std::vector<SrtCue> cues = TRY(read_srt_file(source_file(project.folder)));
    const std::vector<CueOrigin> origins = TRY(read_cue_origins(project.folder, cues.size()));
    const LineNotes before = TRY(read_line_notes(project.folder, cues.size()));
    LineNotes notes = before;
    for (std::size_t i = 0; i < origins.size(); ++i)
        if (origins[i].line == segment)
            notes.speakers[i] = speaker;
    FileChanges changes;
    TRY(change_line_notes(changes, project.folder, cues, before, notes));
    TRY(save(project, id, changes));
    return {};
}

Result<Json> load_emotions(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    return read_or(project.folder / "srt/emotions.json", Json::array());
}

Result<> save_emotions(const std::string& id, const Json& emotions)
{
    EditedProject project = TRY(open_for_change(id));
    TRY(make_folder(srt_dir(project.folder)));
    const fs::path file = project.folder / "srt/emotions.json";
    snapshot_pre_edit_file(file, "[]");
    if (Result<> written = write_file_atomic(file, pretty_json_text(emotions)); !written)
        return failure("Failed to write emotions.json: {}", written.error());
    log_info(EDITOR_LOG, "[Editor] Saved emotions for project '{}'", id);
    return {};
}

Result<Json> get_clips_metadata(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    return read_or(project.folder / CLIP_TIMINGS, Json::object());
}
