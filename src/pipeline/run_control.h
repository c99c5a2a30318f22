// One project is processed at a time. Run control starts that run, cancels it, and tells the user how it
// ended. What a run does is the runner's affair.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/tasks.h"
#include "pipeline/surroundings.h"

struct RunOutcome {
    bool paused = false; // the user is to look at the subtitles before it goes on
};

// Does the whole work for one project. It writes the status and the failure record that the run leaves
// behind, and answers a stopped token with user_cancelled_error().
using Runner = std::function<Result<RunOutcome>(const std::string& project_id, std::stop_token stop)>;

class RunControl
{
public:
    // The tasks must have been stopped before this goes.
    explicit RunControl(Runner runner, RunSurroundings surroundings = {}, Tasks& tasks = background_tasks());

    // Starts the run as a task of its own, or says ERR_PIPELINE_BUSY. `prepare` changes the project before
    // the run, when no other can begin any more; its failure is the answer, and nothing starts.
    Result<> open_pipeline_run(const std::string& project_id, const std::function<Result<>()>& prepare = {});
    // Returns at once; the run ends a little later.
    void request_pipeline_cancel(const std::string& project_id);
    // False when the run is still there after `time`.
    bool wait_for_pipeline_exit(const std::string& project_id, std::chrono::milliseconds time,
                                std::stop_token stop = {});

    // The project that is being processed.
    std::optional<std::string> running_project() const;
    // While `body` works, no run starts or ends.
    void hold(const std::function<void(const std::optional<std::string>& running)>& body);

    const RunSurroundings& surroundings() const { return m_surroundings; }

private:
    struct Run {
        std::string project_id;
        std::stop_source stop;
    };
    Result<> enter(const Run& run);
    void process(const Run& run, std::stop_token program_ends);
    void release(std::optional<PipelineEvent> last = {});
    void notify(const std::string& project_id, const Result<RunOutcome>& outcome);

    Runner m_runner;
    RunSurroundings m_surroundings;
    Tasks& m_tasks;
    mutable std::mutex m_lock;
    std::condition_variable_any m_released;
    std::optional<Run> m_run; // guarded by m_lock
};
