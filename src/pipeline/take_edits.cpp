#include "pipeline/take_edits.h"

#include <algorithm>
#include <map>

#include "base/files.h"
#include "base/log.h"
#include "pipeline/flow.h"
#include "pipeline/given_voices.h"
#include "pipeline/log.h"
#include "pipeline/step_marks.h"
#include "pipeline/step_plan.h"
#include "pipeline/steps/speech_plan.h"
#include "projects/file_changes.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"
#include "translation/machine_wording.h"

namespace {

struct PendingEdits {
    fs::path folder;
    Json before, after; // the record without and with them
    EditFlags kinds;
};

Result<PendingEdits> read_edits(const std::string& project_id)
{
    PendingEdits edits;
    edits.kinds = TRY(read_edit_flags(project_id));
    const EditedProject project = TRY(open_edited_project(project_id));
    edits.folder = project.folder;
    if (!is_missing(srt_dir(edits.folder) / "target_edit.srt")) {
        FileChanges wording; // an older version kept none beside its edits
        TRY(keep_machine_wording(wording, edits.folder));
        TRY(change_files(edits.folder, wording));
    }
    edits.before = *project.record;
    edits.after = TRY(record_with_edits(project));
    return edits;
}

// Subtitles that were imported are the project's own at once, and no pending change.
bool are_other_lines_spoken(const fs::path& project_folder)
{
    auto find = [&](std::string_view name) {
        return resolve_with_legacy_path(project_folder, srt_dir, name);
    };
    const fs::path own = find("target.srt");
    Result<std::string> spoken = read_file(srt_dir(project_folder) / "target.srt.tts_snapshot");
    Result<std::string> lines = read_file(path_exists(own) ? own : find("original.srt"));
    return spoken && lines && *spoken != *lines;
}

// Whether something has changed that is heard only when the lines are spoken anew.
bool concern_speech(const PendingEdits& edits)
{
    return edits.kinds.srt || edits.kinds.speakers || edits.kinds.emotions ||
           are_other_lines_spoken(edits.folder) || !has_same_voice(edits.before, edits.after) ||
           track_level(edits.before) != track_level(edits.after);
}

// The editor may also switch on a step that the run had already passed.
int mark_after(const PendingEdits& edits)
{
    const Flow& flow = flow_of(project_type_of(edits.before));
    const int done = completed_ordinal(edits.before);
    const bool speaks_anew = concern_speech(edits), draws_anew = edits.kinds != EditFlags();
    int mark = done;
    for (const FlowStep& step : flow.steps) {
        const bool is_new = !step.rules.result_is_enough && !step_enabled(step, edits.before) &&
                            step_enabled(step, edits.after);
        const bool draws = step.key == "subtitle_position" || &step == &flow.steps.back();
        if (step.ordinal <= done &&
            (is_new || (speaks_anew && step.key == "tts_synthesis") || (draws_anew && draws)))
            mark = std::min(mark, ordinal_before(flow, step));
    }
    return mark;
}

// The translation then takes over itself what was written.
bool translates_after(int mark, const Json& record)
{
    const FlowStep* translation = find_step(flow_of(project_type_of(record)), "translation");
    return translation && mark < translation->ordinal;
}

// ---- The lines of a subtitle project ----

// Only there when the service has corrected the recognised ones.
fs::path corrected_lines(const fs::path& project_folder)
{
    return srt_dir(project_folder) / "original_corrected.srt";
}

bool corrects_lines(const Json& record)
{
    return step_enabled(*find_step(flow_of(ProjectType::VideoSubtitle), "subtitle_correction"), record);
}

using Times = std::pair<std::chrono::milliseconds, std::chrono::milliseconds>;

Result<std::map<Times, std::string>> read_texts(const fs::path& subtitles)
{
    std::vector<SrtCue> lines = TRY(read_srt_file(subtitles));
    std::map<Times, std::string> texts;
    for (SrtCue& line : lines)
        texts[{line.start, line.end}] = std::move(line.text);
    return texts;
}

// What the user wrote into the corrected lines stands among the recognised ones too, so that it stays when
// the correction goes.
Result<> take_over_own_wording(const fs::path& corrected, const fs::path& recognised)
{
    const std::map<Times, std::string> before = TRY(read_texts(pre_edit_path(corrected)));
    const std::map<Times, std::string> heard = TRY(read_texts(recognised));
    std::vector<SrtCue> lines = TRY(read_srt_file(corrected));
    for (SrtCue& line : lines) {
        auto old = before.find({line.start, line.end}), own = heard.find({line.start, line.end});
        if (old != before.end() && own != heard.end() && old->second == line.text)
            line.text = own->second;
    }
    return write_srt_file(recognised, lines);
}

Result<> keep_own_wording(const PendingEdits& edits)
{
    const fs::path corrected = corrected_lines(edits.folder),
                   recognised = srt_dir(edits.folder) / "original.srt";
    if (!is_missing(corrected))
        return take_over_own_wording(corrected, recognised);
    if (!corrects_lines(edits.before) || !corrects_lines(edits.after))
        return {};
    // The service must not reword what the user wrote into lines that it had failed to correct.
    TRY(copy_file_atomic(recognised, corrected));
    std::error_code ignored;
    fs::remove(pre_edit_path(recognised), ignored); // these words are no pending change any more
    return {};
}

}

Result<> take_edits(const std::string& project_id, EditedLines lines)
{
    const PendingEdits edits = TRY(read_edits(project_id));
    // First, or a program that is killed in between would call finished what the edits have outdated.
    const int done = completed_ordinal(edits.before), mark = mark_after(edits);
    if (mark < done) {
        log_info(PIPELINE_LOG,
                 "[Pipeline] Steps made necessary by the editor for project {}: complete_step {} -> {} so "
                 "they re-run",
                 project_id, done, mark);
        TRY(go_back_to_step(project_id, mark));
    }
    TRY(apply_edit_settings(project_id));
    if (lines == EditedLines::Leave || translates_after(mark, edits.before))
        return {};
    const bool is_subtitled = project_type_of(edits.before) == ProjectType::VideoSubtitle;
    if (is_subtitled && edits.kinds.source)
        TRY(keep_own_wording(edits));
    TRY(apply_edit_srt(project_id));
    std::error_code error;
    if (is_subtitled && !corrects_lines(edits.after) &&
        (fs::remove(corrected_lines(edits.folder), error), error))
        return failure("The corrected subtitles cannot be removed: {}", system_error(error));
    return {};
}
