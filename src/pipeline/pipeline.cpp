#include "pipeline/pipeline.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "pipeline/flow.h"
#include "pipeline/log.h"
#include "pipeline/project_files.h"
#include "pipeline/run_flow.h"
#include "pipeline/step_marks.h"
#include "pipeline/step_plan.h"
#include "pipeline/take_edits.h"
#include "projects/project.h"
#include "projects/project_edit.h"

using namespace std::chrono_literals;

namespace {

Result<RunOutcome> run_project(const std::string& project_id, std::stop_token stop)
{
    static const RunSurroundings surroundings;
    TRY(open_edited_project(project_id)); // no step may find a change of the editor's half done
    ProjectType type = project_type_of(load_project_record(project_id).value_or(nullptr));
    log_info(PIPELINE_LOG, "[Pipeline] Routing project {} to pipeline for type={}", project_id,
             std::to_underlying(type));
    return run_flow(flow_of(type), project_id, stop, surroundings);
}

// A finished step before the retried one stays finished, but one that never ran is not called finished by a
// retry of a later one.
int mark_for_retry(const Flow& flow, const FlowStep& retried, const Json& record)
{
    int wanted = ordinal_before(flow, retried);
    int stored = completed_ordinal(record);
    bool leaps = std::ranges::any_of(flow.steps, [&](const FlowStep& step) {
        return step.ordinal > stored && step.ordinal <= wanted && step_enabled(step, record);
    });
    return leaps ? stored : wanted;
}

Result<> prepare_retry(const std::string& project_id, const Json& before, std::string_view step_key)
{
    const Flow& flow = flow_of(project_type_of(before));
    const FlowStep& step = *find_step(flow, step_key);
    // A step before the speech makes the lines anew: what was typed waits for them in the editor.
    const FlowStep* speech = find_step(flow, "tts_synthesis");
    const bool makes_lines = speech && step.ordinal < speech->ordinal;
    TRY(take_edits(project_id, makes_lines ? EditedLines::Leave : EditedLines::Commit));

    // Written before anything is deleted: a run with an old mark would skip what is gone.
    Json record = load_project_record(project_id).value_or(before);
    int mark = mark_for_retry(flow, step, record);
    TRY(go_back_to_step(project_id, mark));
    log_info(PIPELINE_LOG, "[Pipeline] retry step={} -> complete_step reset to {}", step_key, mark);
    if (auto project_dir = project_dir_by_id(project_id))
        clean_outputs(step.outputs, *project_dir, record);
    return {};
}

}

std::optional<std::string> project_at_work(RunControl& runs)
{
    std::optional<std::string> running = runs.running_project();
    auto only_lets_go = [&] {
        const Json record = load_project_record(*running).value_or(Json());
        return has_ended(ProjectStatus{member_or(record, "status", 0)});
    };
    for (int wait = 0; running && wait < 300 && only_lets_go(); ++wait) {
        runs.wait_for_pipeline_exit(*running, 100ms);
        running = runs.running_project();
    }
    return running;
}

RunControl& pipeline_runs()
{
    static RunControl& runs = *new RunControl(run_project); // outlives the tasks that use it
    return runs;
}

Result<> start_pipeline(RunControl& runs, const std::string& project_id)
{
    if (project_at_work(runs)) {
        log_warn(PIPELINE_LOG, "[Pipeline] Refusing to start project {}: another pipeline is already running",
                 project_id);
        return coded_failure("ERR_PIPELINE_BUSY", "Pipeline is already running");
    }
    return runs.open_pipeline_run(project_id, [&] { return take_edits(project_id); });
}

Result<> retry_pipeline_step(RunControl& runs, const std::string& project_id, const std::string& step_key,
                             std::stop_token stop)
{
    auto before = load_project_record(project_id);
    if (!before) {
        TRY(check_project_in_reach(project_id));
        return failure("Project {} not found", project_id);
    }
    ProjectType type = project_type_of(*before);
    if (!find_step(flow_of(type), step_key)) {
        log_error(PIPELINE_LOG, "[Pipeline] retry rejected: unknown stepKey '{}' for project {} (type={})",
                  step_key, project_id, std::to_underlying(type));
        return coded_failure("ERR_INVALID_STEP", "Unknown pipeline step: {}", step_key);
    }

    if (auto running = project_at_work(runs); running && running != project_id) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Refusing retry for project {}: another pipeline is already running", project_id);
        return coded_failure("ERR_PIPELINE_BUSY", "Pipeline is already running");
    } else if (running) {
        runs.request_pipeline_cancel(project_id);
    }
    if (!runs.wait_for_pipeline_exit(project_id, 30s, stop))
        return coded_failure("ERR_PIPELINE_BUSY", "Pipeline is still stopping, please wait");

    TRY(runs.open_pipeline_run(project_id, [&] { return prepare_retry(project_id, *before, step_key); }));
    runs.surroundings().log_operation(project_id, "retry", fmt::format("Retry from step: {}", step_key), {});
    return {};
}

Result<> restore_dock_progress(const std::string& project_id)
{
    auto record = load_project_record(project_id);
    if (!record)
        return failure("Project {} not found", project_id);
    int status = member_or(*record, "status", 0);
    int percent = member_or(*record, "progress_pct", 0);
    if (!is_step_running(ProjectStatus{status})) {
        log_info(PIPELINE_LOG, "[Pipeline] Project not in running state, skipping Dock restore: status={}",
                 status);
        return {};
    }
    log_info(PIPELINE_LOG, "[Pipeline] Restoring Dock progress: project={}, status={}, progress={}%",
             project_id, status, percent);
    set_taskbar_progress(percent);
    return {};
}
