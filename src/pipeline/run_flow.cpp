#include "pipeline/run_flow.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/system.h"
#include "base/tasks.h"
#include "base/time.h"
#include "media/film_format.h"
#include "pipeline/log.h"
#include "pipeline/project_files.h"
#include "pipeline/step_marks.h"
#include "projects/project.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"

namespace {

// In the record: what the pages say of steps that the run went on without, by the steps' keys.
constexpr const char* SKIPPED_STEPS = "skipped_steps";

// The message ids of a step's start, end and failure.
std::string running_ui_key(const FlowStep& step)
{
    return fmt::format("pipeline.{}.running{}", step.key, step.rules.wording);
}

std::string done_ui_key(const Flow& flow, const FlowStep& step)
{
    return flow.shows_steps ? fmt::format("pipeline.{}.done{}", step.key, step.rules.wording)
                            : "pipeline.status.done";
}

std::string step_failed_ui_key(const FlowStep& step)
{
    return step.rules.failed_message.empty() ? fmt::format("pipeline.{}.failed", step.key)
                                             : std::string(step.rules.failed_message);
}

// One run of one project.
class FlowRun
{
public:
    FlowRun(const Flow& flow, const std::string& project_id, std::stop_token stop,
            const RunSurroundings& surroundings, Json record, fs::path project_dir)
        : m_flow(flow), m_id(project_id), m_stop(stop), m_surroundings(surroundings),
          m_record(std::move(record)), m_project_dir(std::move(project_dir)),
          m_completed(completed_ordinal(m_record)),
          m_progress(m_id, PipelineProgress(flow, m_record), flow.shows_steps, surroundings)
    {}

    Result<RunOutcome> run()
    {
        if (m_flow.shows_steps)
            m_surroundings.send(active_steps(m_id, plan_keys()));
        // Trouble that no step can mend is told at once, not after an hour of work.
        if (const FlowStep* first = first_to_do())
            if (auto ready = look_ahead(); !ready)
                return failed(*first, ready.error());

        for (const FlowStep* step : m_progress.plan().steps()) {
            if (m_stop.stop_requested())
                return cancelled(*step);
            if (is_done(*step)) {
                skip_done(*step);
                continue;
            }
            TRY(run_step(*step));
            if (const PauseRule* pause = step->rules.pause; pause && pause->wanted(m_record))
                return this->pause(*pause);
        }
        return finish();
    }

private:
    std::vector<std::string> plan_keys() const
    {
        std::vector<std::string> keys;
        for (const FlowStep* step : m_progress.plan().steps())
            keys.emplace_back(step->key);
        return keys;
    }

    int place_of(const FlowStep& step) const
    {
        const auto& steps = m_progress.plan().steps();
        return static_cast<int>(std::ranges::find(steps, &step) - steps.begin());
    }

    const FlowStep* first_to_do() const
    {
        const auto& steps = m_progress.plan().steps();
        auto found = std::ranges::find_if(steps, [&](const FlowStep* step) { return !is_done(*step); });
        return found == steps.end() ? nullptr : *found;
    }

    Result<> look_ahead()
    {
        m_video = TRY(find_source_video(m_record, m_project_dir));
        m_film = TRY(m_surroundings.probe(m_video));
        if (!m_film.video && !m_film.has_audio)
            return coded_failure("ERR_MEDIA_UNREADABLE", "The file is damaged or not a video: {}",
                                 m_video.string());
        if (!m_film.video)
            return coded_failure("ERR_NO_PICTURES", "The file has no pictures, only sound: {}",
                                 m_video.string());
        for (const FlowStep* step : m_progress.plan().steps())
            if (step->rules.ready && !is_done(*step))
                TRY(step->rules.ready(m_record));
        return expect_room();
    }

    Result<> expect_room() const
    {
        std::error_code error;
        const double free = static_cast<double>(fs::space(m_project_dir, error).available);
        double needed = least_room(true);
        if (!error && free < needed &&
            !(is_played_everywhere(*m_film.video) && fits_into_mp4(m_video, "0:V:0", m_stop)))
            needed = least_room(false);
        if (error || free >= needed)
            return {};
        return failure(ErrorKind::DiskFull, "{:.0f} MB are needed, {:.0f} MB are free", needed / 1e6,
                       free / 1e6);
    }

    // The least that the steps to come write beside what they replace, in bytes: the film's sound as often as
    // they say, and new films.
    double least_room(bool can_copy_pictures) const
    {
        constexpr double SOUND = 44100 * 2 * sizeof(std::int16_t); // bytes a second
        constexpr double PICTURES = 0.001 / 8; // bytes a pixel: our encoder's, where hardly anything moves
        const double seconds = m_film.duration.value_or(0), sound = SOUND * seconds;
        const double encoded =
            PICTURES * m_film.video->width * m_film.video->height * m_film.video->fps * seconds;
        double film =
            static_cast<double>(file_stamp(m_video).value_or(FileStamp()).bytes) / 2; // the rest may be sound
        double needed = 0;
        for (const FlowStep* step : m_progress.plan().steps()) {
            const bool makes_film = step->rules.result.ends_with(".mp4");
            if (makes_film && !(step->rules.copies_pictures && can_copy_pictures))
                film = std::min(film, encoded); // also for the steps behind it
            if (is_done(*step))
                continue;
            needed += sound *
                      static_cast<double>(std::ranges::count_if(step->outputs, [&](std::string_view output) {
                          return output.ends_with(".wav") && !path_exists(m_project_dir / output);
                      }));
            if (makes_film && !path_exists(m_project_dir / step->rules.result))
                needed += film;
        }
        return needed;
    }

    bool is_done(const FlowStep& step) const
    {
        bool marked = step.ordinal <= m_completed;
        if (step.rules.result.empty())
            return marked;
        fs::path result = m_project_dir / step.rules.result; // old projects have no subfolders
        return (marked || step.rules.result_is_enough) &&
               (!is_missing(result) || !is_missing(m_project_dir / result.filename()));
    }

    void skip_done(const FlowStep& step)
    {
        log_debug(PIPELINE_LOG, "[{}] Skipping completed step: {}", m_flow.tag, step.key);
        if (m_flow.shows_steps)
            m_surroundings.send(
                step_progress(m_id, OVERALL_PROGRESS, m_progress.plan().overall_percent_after(step.key)));
    }

    Result<> run_step(const FlowStep& step)
    {
        send_status(step, "running", running_ui_key(step));
        if (auto started = begin(step); !started)
            return failed(step, started.error());

        log_info(PIPELINE_LOG, "[{}] Starting step: {}", m_flow.tag, step.key);
        mem_probe(place_of(step), fmt::format("step {} start", step.key));
        StepContext context{.step = step.key,
                            .project_id = m_id,
                            .project_dir = m_project_dir,
                            .video = m_video,
                            .film = m_film,
                            .project = load_project_record(m_id).value_or(m_record),
                            .stop = m_stop,
                            .progress = m_progress,
                            .surroundings = m_surroundings,
                            .hand_over = m_hand_over};
        Result<> worked;
        if (auto fault = run_guarded(step.key, [&] { worked = step.body(context); }))
            worked = coded_failure("ERR_PIPELINE_PANIC", "Internal error: {}", *fault);
        if (step.rules.afterwards)
            step.rules.afterwards();

        if (worked) {
            forget_edits_of(step);
            return completed(step);
        }
        if (m_stop.stop_requested()) {
            log_info(PIPELINE_LOG, "[{}] Step cancelled: {}", m_flow.tag, step.key);
            send_status(step, "cancelled", "pipeline.status.cancelled");
            clean_outputs(step.outputs, m_project_dir, context.project);
            return cancelled(step);
        }
        if (!step.rules.failed_fallback.empty())
            return skipped(step, worked.error());
        clean_outputs(step.outputs, m_project_dir, context.project);
        Result<fs::path> source = find_source_video(m_record, m_project_dir);
        return failed(step, source ? worked.error() : source.error()); // gone meanwhile: the better reason
    }

    // What the step made anew has no state before the user's edits any more.
    void forget_edits_of(const FlowStep& step) const
    {
        std::error_code ignored;
        for (std::string_view output : step.outputs)
            fs::remove(pre_edit_path(m_project_dir / output), ignored);
        if (!step.rules.result.empty())
            fs::remove(pre_edit_path(m_project_dir / step.rules.result), ignored);
    }

    // The mark never covers a step at work: what comes after it is made anew, even after a crash.
    Result<> begin(const FlowStep& step)
    {
        TRY(change_project(m_id, [&](Json& record) {
            record["status"] = std::to_underlying(step.running);
            if (step.ordinal <= m_completed)
                record["complete_step"] = ordinal_before(m_flow, step);
        }));
        for (const FlowStep& later : m_flow.steps)
            if (later.ordinal > step.ordinal && later.rules.result_is_enough)
                clean_outputs(later.outputs, m_project_dir, m_record);
        report_step(step, "running", step.running);
        return {};
    }

    Result<> completed(const FlowStep& step)
    {
        log_info(PIPELINE_LOG, "[{}] Step completed: {}", m_flow.tag, step.key);
        mem_probe(place_of(step), fmt::format("step {} done", step.key));
        m_completed = step.ordinal;
        if (m_record.contains(SKIPPED_STEPS))
            (void)change_project(m_id, [&](Json& record) { record[SKIPPED_STEPS].erase(step.key); });
        if (auto marked = set_complete_step(m_id, m_completed); !marked)
            log_warn(PIPELINE_LOG, "[{}] Failed to update complete_step={}: {}", m_flow.tag, m_completed,
                     marked.error());
        if (auto written = update_project_status(m_id, step.done); !written)
            return failed(step, written.error());
        send_status(step, "completed", done_ui_key(m_flow, step));
        if (auto shortcoming = m_hand_over.take<Shortcoming>())
            go_on_without(step, shortcoming->message_id);
        report_step(step, "completed", step.done);
        m_progress.show_step(step.key, 100);
        return {};
    }

    Result<> skipped(const FlowStep& step, const ErrorText& error)
    {
        log_warn(PIPELINE_LOG, "[{}] Step {} failed, going on without it: {}", m_flow.tag, step.key, error);
        go_on_without(step, step.rules.failed_fallback);
        if (step.ordinal <= m_completed) // nothing changed, so what follows is as good as before
            (void)set_complete_step(m_id, m_completed);
        return {};
    }

    // The run's page says so, also when it is opened later.
    void go_on_without(const FlowStep& step, std::string_view message_id)
    {
        send_status(step, "skipped", message_id);
        (void)change_project(m_id, [&](Json& record) { record[SKIPPED_STEPS][step.key] = message_id; });
    }

    Result<RunOutcome> pause(const PauseRule& rule)
    {
        log_info(PIPELINE_LOG, "[{}] Pausing for the user: {}", m_flow.tag, rule.marker);
        m_surroundings.send(status_updated(m_id, rule.marker, "paused", rule.message_id));
        if (rule.rests_as)
            record_run_end(m_id, *rule.rests_as);
        return RunOutcome{.paused = true};
    }

    std::unexpected<ErrorText> cancelled(const FlowStep& step)
    {
        record_run_end(m_id, ProjectStatus::Cancelled);
        m_surroundings.sync_status(m_id, ProjectStatus::Cancelled);
        m_surroundings.log_operation(m_id, "cancel", fmt::format("Cancelled at step: {}", step.key), {});
        return std::unexpected(user_cancelled_error());
    }

    std::unexpected<ErrorText> failed(const FlowStep& step, ErrorText error)
    {
        std::string memory = describe_memory_status();
        log_error(PIPELINE_LOG, "[{}] Step failed: {} — {} ({})", m_flow.tag, step.key, error, memory);
        error = text_for_user(std::move(error));
        send_status(step, "error", step_failed_ui_key(step));
        record_run_end(m_id, ProjectStatus::Failed, StepFailure{std::string(step.key), error});
        m_surroundings.send(step_retry_available(m_id, step.key));
        JsonRecord detail{{"project_id", m_id},
                          {"step_key", step.key},
                          {"error", error},
                          {"memory", memory},
                          {"project_dir", m_project_dir.string()},
                          {"timestamp", utc_timestamp_text()}};
        m_surroundings.upload_error(m_id, std::string(step.key), error, detail);
        m_surroundings.sync_status(m_id, ProjectStatus::Failed);
        return std::unexpected(std::move(error));
    }

    Result<RunOutcome> finish()
    {
        log_info(PIPELINE_LOG, "[{}] All steps completed for project {}", m_flow.tag, m_id);
        record_run_end(m_id, ProjectStatus::Completed);
        m_surroundings.sync_status(m_id, ProjectStatus::Completed);
        m_progress.show_overall(100);
        return RunOutcome{};
    }

    void send_status(const FlowStep& step, std::string_view status, std::string_view message_id)
    {
        m_surroundings.send(status_updated(m_id, step.key, status, message_id));
    }

    void report_step(const FlowStep& step, std::string_view what, ProjectStatus status)
    {
        m_surroundings.log_operation(m_id, "pipeline_step",
                                     fmt::format("{} {}: {}", m_flow.step_report, what, step.key), status);
    }

    const Flow& m_flow;
    const std::string& m_id;
    std::stop_token m_stop;
    const RunSurroundings& m_surroundings;
    Json m_record; // as it was at the start
    fs::path m_project_dir, m_video;
    MediaInfo m_film;
    int m_completed; // ordinal of the last step done
    ProgressReporter m_progress;
    HandOver m_hand_over;
};

}

void StepContext::show_message(std::string_view message_id, const std::vector<std::string>& params) const
{
    surroundings.send(status_updated(project_id, step, "running", message_id, params));
}

Result<RunOutcome> run_flow(const Flow& flow, const std::string& project_id, std::stop_token stop,
                            const RunSurroundings& surroundings)
{
    log_info(PIPELINE_LOG, "[{}] {} for project {}", flow.tag, flow.start_report, project_id);
    surroundings.log_operation(project_id, "pipeline_start", std::string(flow.start_report), {});
    surroundings.taskbar(0);
    auto record = load_project_record(project_id);
    if (!record) {
        TRY(check_project_in_reach(project_id));
        return failure("Project not found");
    }
    auto project_dir = project_dir_by_id(project_id);
    if (!project_dir)
        return failure("Cannot get project directory");
    PathUse in_use = TRY(PathUse::begin(*project_dir));
    clean_abandoned_files(*project_dir);
    return FlowRun(flow, project_id, stop, surroundings, *std::move(record), *std::move(project_dir)).run();
}
