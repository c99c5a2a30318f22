// How the queue is worked off: one film after another, each as a run of its own project.
#include <algorithm>
#include <chrono>

#include "base/error_text.h"
#include "base/events.h"
#include "base/jobs.h"
#include "base/log.h"
#include "base/time.h"
#include "batch/batch_queue.h"
#include "batch/project_names.h"
#include "media/probe.h"
#include "pipeline/flow.h"
#include "pipeline/pipeline.h"
#include "pipeline/step_plan.h"
#include "projects/project.h"
#include "projects/project_sync.h"
#include "projects/thumbnail.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::batch_queue";

// By the mark of the last finished step.
const char* step_label(int complete_step)
{
    constexpr const char* LABELS[] = {"Initializing",       "Initializing",          "Extracting audio",
                                      "Separating vocals",  "Recognizing subtitles", "Translating",
                                      "Synthesizing speech"};
    if (complete_step < 0)
        return "Unknown";
    return complete_step < 14 ? LABELS[complete_step / 2] : "Merging video";
}

// A run that lasts longer has got stuck.
std::chrono::seconds time_limit(const std::string& film)
{
    constexpr int TIMES_ITS_LENGTH = 100;
    return std::max<std::chrono::seconds>(
        12h, std::chrono::seconds(static_cast<std::int64_t>(probe_duration_secs(film).value_or(0)) *
                                  TIMES_ITS_LENGTH));
}

// In the project's record: which item of the queue it was made for.
constexpr const char* MADE_FOR = "batch_item_id";

// The queue does not know it when the program was killed right after making it.
std::shared_ptr<const Json> find_project_made_for(const std::string& item_id)
{
    const auto projects = list_project_records(ProjectType::VideoTransQuick);
    auto found = std::ranges::find_if(
        projects, [&](const auto& record) { return member_or(*record, MADE_FOR, "") == item_id; });
    return found == projects.end() ? nullptr : *found;
}

// What the ended run left in the project's record.
Result<> outcome_of(const std::string& project_id)
{
    auto record = load_project_record(project_id);
    if (!record) {
        TRY(check_project_in_reach(project_id));
        return failure("Project not found after pipeline");
    }
    switch (ProjectStatus{member_or(*record, "status", 0)}) {
    case ProjectStatus::Completed:
    case ProjectStatus::Exported:
        return {};
    case ProjectStatus::Cancelled:
        return std::unexpected(user_cancelled_error());
    case ProjectStatus::Failed:
        return failure("{}", member_or(*record, "error_message", "Pipeline failed"));
    default:
        break;
    }
    // It ended without being able to say so.
    const PipelineProgress plan(flow_of(project_type_of(*record)), *record);
    const int done = completed_ordinal(*record);
    if (!plan.steps().empty() && done < plan.steps().back()->ordinal)
        return failure("Pipeline stopped at step {}", done);
    if (auto written = update_project_status(project_id, ProjectStatus::Completed); !written)
        log_error(LOG,
                  "[BatchQueue] All steps of project {} are done, but its status could not be written: {}",
                  project_id, written.error());
    return {};
}

}

void BatchQueue::run_batch_queue(std::stop_token stop)
{
    log_info(LOG, "[BatchQueue] Starting queue processing");
    {
        Job job("queue", "batch", stop); // asked about before the program ends, also between two films
        while (std::optional<Film> film = take_next_film(stop)) {
            save();
            record_outcome(*film, process(*film, stop), stop);
            save();
        }
    }
    save();
    tell_end();
    std::lock_guard lock(m_lock);
    if (m_leaves_user && !m_queue.running)
        load();
}

std::optional<BatchQueue::Film> BatchQueue::take_next_film(const std::stop_token& stop)
{
    std::lock_guard lock(m_lock);
    auto next = std::ranges::find(m_queue.items, BatchItemStatus::Pending, &BatchItem::status);
    if (stop.stop_requested() || m_leaves_user || m_needs_login || next == m_queue.items.end()) {
        if (stop.stop_requested())
            log_info(LOG, "[BatchQueue] Cancelled");
        m_queue.running = false;
        return {};
    }
    next->status = BatchItemStatus::Running;
    next->started_at = utc_rfc3339_text();
    next->current_step = "Starting...";
    m_queue.current_item_id = next->id;
    return Film{next->id, next->source_file, next->config, next->project_id};
}

template <class Change>
void BatchQueue::change_item(const std::string& id, Change change)
{
    std::lock_guard lock(m_lock);
    if (BatchItem* item = find_item(id))
        change(*item);
}

Result<> BatchQueue::process(const Film& film, const std::stop_token& stop)
{
    const std::string project_id = TRY(open_project(film, stop));
    // So it never rests for a look at the subtitles.
    (void)update_project_fields(project_id, {{"batch_unattended", true}});
    log_info(LOG, "[BatchQueue] Starting pipeline for project {} (item {})", project_id, film.item_id);
    TRY(start_run(film, project_id, stop));
    TRY(follow_run(film, project_id, stop));
    return outcome_of(project_id);
}

// That of an earlier try, or a new one.
Result<std::string> BatchQueue::open_project(const Film& film, const std::stop_token& stop)
{
    if (film.project_id) {
        if (load_project_record(*film.project_id)) {
            log_info(LOG, "[BatchQueue] Resuming existing project {} for item {}", *film.project_id,
                     film.item_id);
            return *film.project_id;
        }
        TRY(check_project_in_reach(*film.project_id)); // else it would be begun anew beside itself
    }
    std::shared_ptr<const Json> record = find_project_made_for(film.item_id);
    if (!record)
        record = std::make_shared<const Json>(TRY(make_project(film, stop)));
    const std::string id = TRY(required_member<std::string>(*record, "id"));
    change_item(film.item_id, [&](BatchItem& item) {
        item.project_id = id;
        item.project_name = member_or(*record, "name", "");
    });
    save();
    if (auto picture = extract_project_thumbnail(id, stop); !picture)
        log_warn(LOG, "[BatchQueue] No thumbnail for {}: {}", id, picture.error());
    return id;
}

Result<Json> BatchQueue::make_project(const Film& film, const std::stop_token& stop)
{
    std::vector<BatchItem> others = batch_get_queue().items;
    std::erase_if(others, [&](const BatchItem& item) { return item.id == film.item_id; });
    const std::string name = ProjectNames(others).take(film.source_file);
    log_info(LOG, "[BatchQueue] Creating project '{}' for item {}", name, film.item_id);

    Json data = film.config.values;
    std::erase_if(data.get_ref<Json::object_t&>(),
                  [](const auto& member) { return member.second.is_null(); });
    data.update({{"name", name},
                 {"project_type", std::to_underlying(ProjectType::VideoTransQuick)},
                 {"source_file", film.source_file},
                 {"batch_unattended", true},
                 {MADE_FOR, film.item_id}});
    Json record = TRY(create_project_files(data, stop));
    sync_new_project(record);
    return record;
}

// Waits for as long as a run that the user started by hand takes.
Result<> BatchQueue::start_run(const Film& film, const std::string& project_id, const std::stop_token& stop)
{
    while (!stop.stop_requested()) {
        if (std::optional<std::string> other = m_runs.running_project()) {
            log_info(LOG, "[BatchQueue] Waiting for the run of project {}", *other);
            change_item(film.item_id, [](BatchItem& item) { item.current_step = "Waiting to start"; });
            while (!m_runs.wait_for_pipeline_exit(*other, 5min, stop) && !stop.stop_requested())
                continue;
            continue;
        }
        Result<> started = start_pipeline(m_runs, project_id);
        if (started || !m_runs.running_project()) // else another was faster
            return started;
    }
    return std::unexpected(user_cancelled_error());
}

Result<> BatchQueue::follow_run(const Film& film, const std::string& project_id, const std::stop_token& stop)
{
    const auto limit = time_limit(film.source_file);
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!m_runs.wait_for_pipeline_exit(project_id, 2s, stop)) {
        show_progress(film, project_id);
        const bool late = std::chrono::steady_clock::now() > end;
        if (!late && !stop.stop_requested())
            continue;
        m_runs.request_pipeline_cancel(project_id);
        if (!m_runs.wait_for_pipeline_exit(project_id, 30s))
            log_warn(LOG, "[BatchQueue] Pipeline for project {} did not exit within 30s after cancel",
                     project_id);
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        log_error(LOG, "[BatchQueue] Item {} (project {}) exceeded the {}h hard limit; cancelling",
                  film.item_id, project_id, std::chrono::duration_cast<std::chrono::hours>(limit).count());
        return failure("Pipeline exceeded hard time limit and was cancelled");
    }
    return {};
}

void BatchQueue::show_progress(const Film& film, const std::string& project_id)
{
    auto record = load_project_record(project_id);
    if (!record)
        return;
    change_item(film.item_id, [&](BatchItem& item) {
        item.progress_pct =
            static_cast<std::uint8_t>(std::clamp(member_or(*record, "progress_pct", 0), 0, 100));
        item.current_step = step_label(member_or(*record, "complete_step", 0));
    });
}

void BatchQueue::record_outcome(const Film& film, const Result<>& result, const std::stop_token& stop)
{
    const auto refusal = result ? std::nullopt : parse_error_code(result.error());
    const bool needs_login = refusal && refusal->code == "ERR_AUTH_REQUIRED" && !stop.stop_requested();
    change_item(film.item_id, [&](BatchItem& item) {
        if (needs_login) { // as would all others
            item.wait_again();
            return;
        }
        item.completed_at = utc_rfc3339_text();
        item.error_message.reset();
        if (result) {
            item.status = BatchItemStatus::Completed;
            item.progress_pct = 100;
            item.current_step = "Completed";
        } else if (stop.stop_requested() || result.error().kind == ErrorKind::Cancelled) {
            item.status = BatchItemStatus::Cancelled;
            item.current_step.reset();
        } else {
            item.status = BatchItemStatus::Failed;
            item.current_step = "Failed";
            item.error_message = text_for_user(result.error());
        }
    });
    std::lock_guard lock(m_lock);
    m_queue.current_item_id.reset();
    m_needs_login = needs_login;
}

void BatchQueue::tell_end()
{
    const BatchQueueView queue = batch_get_queue();
    const auto count = [&](BatchItemStatus status) {
        return std::ranges::count(queue.items, status, &BatchItem::status);
    };
    const auto completed = count(BatchItemStatus::Completed), failed = count(BatchItemStatus::Failed);
    log_info(LOG, "[BatchQueue] Queue complete: {}/{} completed, {} failed", completed, queue.items.size(),
             failed);
    JsonRecord end{{"completed", completed}, {"failed", failed}, {"total", queue.items.size()}};
    {
        std::lock_guard lock(m_lock);
        if (m_needs_login)
            end["needs_login"] = true;
    }
    emit_event("batch_queue_complete", end);
}
