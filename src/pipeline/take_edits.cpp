#include "pipeline/take_edits.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "pipeline/flow.h"
#include "pipeline/given_voices.h"
#include "pipeline/log.h"
#include "pipeline/step_marks.h"
#include "pipeline/step_plan.h"
#include "projects/project.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"

namespace {

struct PendingEdits {
    Json before, after; // the record without and with them
    EditFlags kinds;
};

Result<PendingEdits> read_edits(const std::string& project_id)
{
    PendingEdits edits{.kinds = TRY(read_edit_flags(project_id))};
    const EditedProject project = TRY(open_edited_project(project_id));
    edits.before = *project.record;
    edits.after = record_with_edits(project);
    return edits;
}

// Whether something has changed that is heard only when the lines are spoken anew.
bool concern_speech(const PendingEdits& edits)
{
    constexpr const char* LOUDNESS[] = {"volume_adjustment", "loudness_normalize"};
    return edits.kinds.srt || edits.kinds.speakers || edits.kinds.emotions ||
           !has_same_voice(edits.before, edits.after) ||
           std::ranges::any_of(LOUDNESS, [&](const char* setting) {
               return json_values_differ(json_get_dotted(edits.before, setting),
                                         json_get_dotted(edits.after, setting));
           });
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

// The service must not reword what the user wrote into lines that it had failed to correct.
Result<> keep_own_wording(const std::string& project_id)
{
    Json record = load_project_record(project_id).value_or(Json());
    auto project_dir = project_dir_by_id(project_id);
    if (!project_dir || project_type_of(record) != ProjectType::VideoSubtitle)
        return {};
    const fs::path corrected = srt_dir(*project_dir) / "original_corrected.srt";
    if (path_exists(corrected) || !TRY(read_edit_flags(project_id)).source)
        return {};
    return copy_file_atomic(srt_dir(*project_dir) / "original.srt", corrected);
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
        TRY(set_complete_step(project_id, mark));
    }
    TRY(apply_edit_settings(project_id));
    if (lines == EditedLines::Leave)
        return {};
    TRY(keep_own_wording(project_id));
    TRY(apply_edit_srt(project_id));
    return {};
}
