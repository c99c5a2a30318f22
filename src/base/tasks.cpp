#include "base/tasks.h"

#include <exception>
#include <typeinfo>

#include <pthread.h>

#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::base::tasks";

std::mutex reporter_lock;
std::function<void(std::string_view, std::string_view)> fault_reporter; // guarded by reporter_lock

std::string report_fault(std::string_view task, std::string what)
{
    log_error(LOG, "[Tasks] \"{}\" ended abnormally: {}", task, what);
    std::unique_lock lock(reporter_lock);
    auto reporter = fault_reporter;
    lock.unlock();
    if (reporter)
        reporter(task, what);
    return what;
}

}

std::optional<std::string> run_guarded(std::string_view name, const std::function<void()>& body)
{
    try {
        body();
        return {};
    } catch (const std::exception& error) {
        return report_fault(name, error.what());
    } catch (...) {
        return report_fault(name, "unknown exception");
    }
}

void set_fault_reporter(std::function<void(std::string_view, std::string_view)> reporter)
{
    std::lock_guard lock(reporter_lock);
    fault_reporter = std::move(reporter);
}

void Tasks::spawn(std::string name, Body body)
{
    std::lock_guard lock(m_lock);
    forget_finished();
    if (m_stopped)
        return;
    Task& task = m_tasks.emplace_back();
    task.thread = std::jthread(
        [this, &task, name = std::move(name), body = std::move(body)](std::stop_token stop) mutable {
            ::pthread_setname_np(::pthread_self(), name.substr(0, 15).c_str());
            run_guarded(name, [&] { body(std::move(stop)); });
            // What the body holds (a call that wants its answer, say) goes before the task counts as done.
            run_guarded(name, [&] { body = nullptr; });
            std::lock_guard done(m_lock);
            task.done = true;
        });
}

void Tasks::stop()
{
    std::list<Task> running; // its end waits for them, after that of the lock, which they need
    std::lock_guard lock(m_lock);
    m_stopped = true;
    for (Task& task : m_tasks)
        task.thread.request_stop();
    running.splice(running.end(), m_tasks); // each task's place in memory stays the same
}

void Tasks::forget_finished()
{
    // A finished task has nothing left to do but return, so that joining it does not wait.
    m_tasks.remove_if([](const Task& task) { return task.done; });
}

Tasks& background_tasks()
{
    static Tasks tasks;
    return tasks;
}

bool wait_for(std::stop_token stop, std::chrono::nanoseconds time)
{
    std::mutex lock;
    std::condition_variable_any stopped;
    std::unique_lock held(lock);
    stopped.wait_for(held, stop, time, [] { return false; });
    return !stop.stop_requested();
}
