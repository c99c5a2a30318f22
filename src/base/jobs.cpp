#include "base/jobs.h"

#include <algorithm>
#include <vector>

#include <malloc.h>

#include "base/guarded.h"

namespace {

struct Entry {
    const Job* job;
    std::string kind, key;
    std::stop_source stop;
};

Guarded<std::vector<Entry>>& jobs_at_work()
{
    static auto& jobs = *new Guarded<std::vector<Entry>>; // outlives the tasks that use it
    return jobs;
}

}

Job::Job(std::string_view kind, std::string key, std::stop_token outer)
    : m_stop_with_outer(std::move(outer), [stop = m_stop]() mutable { stop.request_stop(); })
{
    jobs_at_work().with([&](auto& jobs) {
        m_is_only_one = std::ranges::none_of(
            jobs, [&](const Entry& each) { return each.kind == kind && each.key == key; });
        jobs.push_back({this, std::string(kind), std::move(key), m_stop});
    });
}

Job::~Job()
{
    jobs_at_work().with(
        [&](auto& jobs) { std::erase_if(jobs, [&](const Entry& each) { return each.job == this; }); });
    ::malloc_trim(0); // the C library would keep what large work has freed
}

bool cancel_job(std::string_view kind, std::string_view key)
{
    // Whoever waits for the stop acts on this very thread, so not under the lock.
    std::vector<std::stop_source> found;
    jobs_at_work().with([&](auto& jobs) {
        for (const Entry& each : jobs)
            if (each.kind == kind && each.key == key)
                found.push_back(each.stop);
    });
    bool stopped = false;
    for (std::stop_source& stop : found)
        stopped |= stop.request_stop();
    return stopped;
}

bool is_job_at_work(std::string_view kind, std::string_view key)
{
    return jobs_at_work().read([&](const auto& jobs) {
        return std::ranges::any_of(jobs,
                                   [&](const Entry& each) { return each.kind == kind && each.key == key; });
    });
}

bool any_job_at_work()
{
    return jobs_at_work().read([](const auto& jobs) { return !jobs.empty(); });
}
