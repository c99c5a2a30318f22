#include "pipeline/pipeline_event.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "base/events.h"
#include "base/log.h"
#include "pipeline/log.h"

namespace {

constexpr std::chrono::milliseconds PROGRESS_WINDOW{200};

std::mutex queue_lock;
std::condition_variable_any queue_filled;
std::deque<PipelineEvent> queue; // guarded by queue_lock
bool has_forwarder = false;      // guarded by queue_lock

// The next event, or nothing when the time is up or `stop` came first.
std::optional<PipelineEvent> next_event(std::stop_token stop, std::optional<ProgressThinner::Time> until)
{
    std::unique_lock lock(queue_lock);
    auto filled = [] { return !queue.empty(); };
    if (until)
        queue_filled.wait_until(lock, stop, *until, filled);
    else
        queue_filled.wait(lock, stop, filled);
    if (queue.empty())
        return {};
    PipelineEvent event = std::move(queue.front());
    queue.pop_front();
    return event;
}

void emit_all(const std::vector<PipelineEvent>& events)
{
    for (const PipelineEvent& event : events)
        emit_event("pipeline-event", event);
}

bool become_the_forwarder()
{
    std::lock_guard lock(queue_lock);
    return !std::exchange(has_forwarder, true);
}

}

PipelineEvent status_updated(std::string_view project_id, std::string_view ui_key, std::string_view status,
                             std::string_view message_id, const std::vector<std::string>& params)
{
    return {{"event", "status_updated"}, {"project_id", project_id}, {"ui_key", ui_key},
            {"status", status},          {"message_id", message_id}, {"params", params}};
}

PipelineEvent flow_finished(std::string_view project_id)
{
    return {{"event", "flow_finished"}, {"project_id", project_id}};
}

PipelineEvent flow_paused(std::string_view project_id)
{
    return {{"event", "flow_paused"}, {"project_id", project_id}};
}

PipelineEvent flow_cancelled(std::string_view project_id)
{
    return {{"event", "flow_cancelled"}, {"project_id", project_id}};
}

PipelineEvent flow_error(std::string_view project_id, std::string_view message,
                         std::optional<std::string_view> code)
{
    return {{"event", "flow_error"},
            {"project_id", project_id},
            {"error_message", message},
            {"error_code", or_null(code)}};
}

PipelineEvent step_retry_available(std::string_view project_id, std::string_view step_key)
{
    return {{"event", "step_retry_available"}, {"project_id", project_id}, {"step_key", step_key}};
}

PipelineEvent translation_progress(std::string_view project_id, std::uint64_t translated, std::uint64_t total)
{
    return {{"event", "translation_progress"},
            {"project_id", project_id},
            {"progress", static_cast<std::int32_t>(translated)},
            {"total", static_cast<std::int32_t>(total)},
            {"message_id", "pipeline.translation.progress"},
            {"params", {std::to_string(translated), std::to_string(total)}}};
}

PipelineEvent step_progress(std::string_view project_id, std::string_view ui_key, int percent)
{
    return {{"event", "step_progress"},
            {"project_id", project_id},
            {"ui_key", ui_key},
            {"percent", std::clamp(percent, 0, 100)}};
}

PipelineEvent active_steps(std::string_view project_id, const std::vector<std::string>& steps)
{
    return {{"event", "active_steps"}, {"project_id", project_id}, {"steps", steps}};
}

std::vector<PipelineEvent> ProgressThinner::take(PipelineEvent event, Time now)
{
    bool is_progress = event["event"] == "step_progress";
    bool may_wait = is_progress && event["percent"] > 0 && event["percent"] < 100;
    if (may_wait && !m_window_end) {
        m_window_end = now + PROGRESS_WINDOW;
        return {std::move(event)};
    }
    std::pair<std::string, std::string> key;
    if (is_progress)
        key = {event["project_id"], event["ui_key"]};
    if (may_wait) {
        m_held.insert_or_assign(std::move(key), std::move(event));
        return {};
    }
    if (is_progress)
        m_held.erase(key);
    std::vector<PipelineEvent> through = release();
    through.push_back(std::move(event));
    return through;
}

std::vector<PipelineEvent> ProgressThinner::release()
{
    std::vector<PipelineEvent> through;
    for (auto& [key, event] : m_held)
        through.push_back(std::move(event));
    m_held.clear();
    m_window_end.reset();
    return through;
}

void send_pipeline_event(PipelineEvent event)
{
    {
        std::lock_guard lock(queue_lock);
        queue.push_back(std::move(event));
    }
    queue_filled.notify_one();
}

void forward_pipeline_events(std::stop_token stop)
{
    if (!become_the_forwarder()) {
        log_warn(PIPELINE_LOG, "[Pipeline] Event receiver already taken, skipping forwarding");
        return;
    }
    log_info(PIPELINE_LOG, "[Pipeline] Started forwarding pipeline events to frontend");
    ProgressThinner thinner;
    while (true) {
        if (auto event = next_event(stop, thinner.release_due()))
            emit_all(thinner.take(*std::move(event), std::chrono::steady_clock::now()));
        else if (!stop.stop_requested())
            emit_all(thinner.release());
        else
            break;
    }
    emit_all(thinner.release());
    log_info(PIPELINE_LOG, "[Pipeline] Event forwarding ended");
}
