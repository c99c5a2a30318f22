// Work beside the caller: each task has a thread of its own and a token that tells it to stop.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

// Runs `body`; an exception that leaves it is a bug: it is logged, handed to the fault reporter, and ends
// here. Answers what it said.
std::optional<std::string> run_guarded(std::string_view name, const std::function<void()>& body);

// Who hears of such bugs beside the log (the crash reports). Set once at the start.
void set_fault_reporter(std::function<void(std::string_view task, std::string_view what)> reporter);

class Tasks
{
public:
    using Body = std::move_only_function<void(std::stop_token)>;

    Tasks() = default;
    ~Tasks() { stop(); }
    Tasks(const Tasks&) = delete;
    Tasks& operator=(const Tasks&) = delete;

    // `name` is the thread's name in the log (the system keeps 15 bytes of it). After stop() nothing starts,
    // and the body is destroyed unrun.
    void spawn(std::string name, Body body);

    // Asks every task to stop and waits for all of them. Never called by a task.
    void stop();

private:
    struct Task {
        bool done = false;
        std::jthread thread; // last: it writes `done` and is waited for first
    };
    void forget_finished(); // needs m_lock
    std::mutex m_lock;
    std::list<Task> m_tasks; // guarded by m_lock
    bool m_stopped = false;  // guarded by m_lock
};

// The process's own tasks, which end when the program does.
Tasks& background_tasks();

// False when the wait was cut short by `stop`.
bool wait_for(std::stop_token stop, std::chrono::nanoseconds time);
