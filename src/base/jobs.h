// Long work of the user's that is no run of a project's flow: the batch queue, a download, a removal tool.
// Registered, it is asked about before the program ends, and can be cancelled by its key:
//
//     Result<> remove_watermark(..., std::stop_token stop)
//     {
//         Job job("watermark", project_id, stop);
//         ... job.stop() ...
//     }
#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

class Job
{
public:
    // At work until it goes. `kind` sorts keys that different commands cancel; `outer` stops the job too.
    Job(std::string_view kind, std::string key, std::stop_token outer = {});
    ~Job();
    Job(const Job&) = delete;

    std::stop_token stop() const { return m_stop.get_token(); }
    // No other of its kind and key was at work when it began.
    bool is_only_one() const { return m_is_only_one; }

private:
    std::stop_source m_stop;
    bool m_is_only_one = true;
    std::stop_callback<std::function<void()>> m_stop_with_outer;
};

// True when jobs of this kind and key were at work and not cancelled before. They end a little later.
bool cancel_job(std::string_view kind, std::string_view key);

// Also true of one that was cancelled and has not ended yet.
bool is_job_at_work(std::string_view kind, std::string_view key);
bool any_job_at_work();
