#include "pipeline/run_control.h"

#include <malloc.h>

#include "base/error_text.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "pipeline/step_marks.h"
#include "projects/project.h"

namespace {

// What the pages hear when the run is over.
PipelineEvent last_event(const std::string& project_id, const Result<RunOutcome>& outcome)
{
    if (outcome)
        return outcome->paused ? flow_paused(project_id) : flow_finished(project_id);
    const ErrorText& error = outcome.error();
    if (error.kind == ErrorKind::Cancelled)
        return flow_cancelled(project_id);
    auto coded = parse_error_code(error);
    return flow_error(project_id, error, coded ? std::optional(coded->code) : std::nullopt);
}

}

RunControl::RunControl(Runner runner, RunSurroundings surroundings, Tasks& tasks)
    : m_runner(std::move(runner)), m_surroundings(std::move(surroundings)), m_tasks(tasks)
{}

Result<> RunControl::open_pipeline_run(const std::string& project_id,
                                       const std::function<Result<>()>& prepare)
{
    Run run{project_id, {}};
    TRY(enter(run));
    auto leave = [](RunControl* runs) { runs->release(); };
    std::unique_ptr<RunControl, decltype(leave)> entered(this, leave);
    if (prepare)
        TRY(prepare());
    // Before the caller hears of the start, so that a page that looks at the record sees no ended run.
    forget_last_run(project_id);
    m_tasks.spawn("pipeline", [this, run](std::stop_token program_ends) { process(run, program_ends); });
    entered.release(); // the task leaves
    return {};
}

Result<> RunControl::enter(const Run& run)
{
    std::lock_guard lock(m_lock);
    if (!m_run) {
        m_run = run;
        return {};
    }
    if (m_run->project_id == run.project_id) {
        log_warn(PIPELINE_LOG, "[Pipeline] Project {} is already running", run.project_id);
        return coded_failure("ERR_PIPELINE_BUSY", "This project pipeline is already running.");
    }
    log_warn(PIPELINE_LOG, "[Pipeline] Rejecting project {}: another pipeline is already running",
             run.project_id);
    return coded_failure("ERR_PIPELINE_BUSY",
                         "A pipeline is already running. Please wait for it to finish or cancel it first.");
}

void RunControl::process(const Run& run, std::stop_token program_ends)
{
    std::stop_callback stop_with_program(program_ends, [stop = run.stop]() mutable { stop.request_stop(); });
    Result<RunOutcome> outcome;
    auto fault = run_guarded("pipeline", [&] { outcome = m_runner(run.project_id, run.stop.get_token()); });
    if (fault) {
        outcome = coded_failure("ERR_PIPELINE_PANIC", "Internal error: {}", *fault);
        record_run_end(run.project_id, ProjectStatus::Failed, StepFailure{.error = outcome.error()});
    }
    ::malloc_trim(0); // the C library would keep what large work has freed
    m_surroundings.taskbar({});
    release(last_event(run.project_id, outcome));
    notify(run.project_id, outcome);
}

// From here on the next run may start; what it tells comes behind `last`.
void RunControl::release(std::optional<PipelineEvent> last)
{
    {
        std::lock_guard lock(m_lock);
        m_run.reset();
        if (last)
            m_surroundings.send(*std::move(last));
    }
    m_released.notify_all();
}

void RunControl::notify(const std::string& project_id, const Result<RunOutcome>& outcome)
{
    if (outcome ? outcome->paused : outcome.error().kind == ErrorKind::Cancelled)
        return; // as the user wanted it
    auto record = load_project_record(project_id);
    if (!record)
        return;
    std::string name = member_or(*record, "name", "Unknown Project");
    auto shown = outcome
                     ? m_surroundings.notify("Pipeline Complete", fmt::format("{} processing complete", name),
                                             NotificationKind::Success)
                     : m_surroundings.notify("Pipeline Error",
                                             fmt::format("{} processing failed: {}", name, outcome.error()),
                                             NotificationKind::Error);
    if (!shown)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to send {} notification: {}",
                 outcome ? "completion" : "error", shown.error());
}

void RunControl::request_pipeline_cancel(const std::string& project_id)
{
    std::unique_lock lock(m_lock);
    if (!m_run || m_run->project_id != project_id) {
        log_warn(PIPELINE_LOG, "[Pipeline] Cancel requested for {} but no active token found", project_id);
        return;
    }
    std::stop_source stop = m_run->stop;
    lock.unlock(); // whoever waits for the stop acts on this very thread
    log_info(PIPELINE_LOG, "[Pipeline] Cancelling project {} (run token)", project_id);
    stop.request_stop();
}

bool RunControl::wait_for_pipeline_exit(const std::string& project_id, std::chrono::milliseconds time,
                                        std::stop_token stop)
{
    std::unique_lock lock(m_lock);
    bool gone =
        m_released.wait_for(lock, stop, time, [&] { return !m_run || m_run->project_id != project_id; });
    if (!gone)
        log_debug(PIPELINE_LOG, "[Pipeline] Timeout waiting for project {} to exit ({}ms)", project_id,
                  time.count());
    return gone;
}

std::optional<std::string> RunControl::running_project() const
{
    std::lock_guard lock(m_lock);
    return m_run ? std::optional(m_run->project_id) : std::nullopt;
}

void RunControl::hold(const std::function<void(const std::optional<std::string>&)>& body)
{
    std::lock_guard lock(m_lock);
    body(m_run ? std::optional(m_run->project_id) : std::nullopt);
}
