// Takes the calls of the pages: finds the command, reads its arguments, runs it beside the window's thread
// and answers.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "commands/command.h"

// Answers a call exactly once: with the first answer, or with an error when it is dropped without one (a task
// that threw or never ran).
class Reply
{
public:
    using Receiver = std::move_only_function<void(Result<std::string> json)>; // may be called on any thread

    explicit Reply(Receiver receiver) : m_receiver(std::move(receiver)) {}
    Reply(Reply&& other) noexcept : m_receiver(std::exchange(other.m_receiver, nullptr)) {}
    Reply& operator=(Reply&&) = delete;
    ~Reply();
    void answer(const Result<JsonRecord>& result);

private:
    void send(Result<std::string> json);
    Receiver m_receiver; // empty once answered
};

struct PageCall {
    std::string command;
    std::string arguments; // the JSON text of an object; empty when the page sent raw bytes
    std::string window;    // label of the calling window
    Reply reply;
};

// Runs calls one after another, in the order in which they came.
class CallQueue
{
public:
    CallQueue(const char* thread_name, WindowShell& shell);
    void add(const Command& command, PageCall call);

private:
    struct Waiting {
        const Command* command;
        PageCall call;
    };
    void run_calls(std::stop_token stop);

    WindowShell& m_shell;
    std::mutex m_lock;
    std::condition_variable_any m_arrived;
    std::deque<Waiting> m_waiting; // guarded by m_lock
    std::jthread m_thread;         // last: it uses all of the above
};

class Dispatcher
{
public:
    Dispatcher(std::vector<Command> commands, WindowShell& shell);
    ~Dispatcher(); // ends the command threads; waits for the commands that run

    // Returns at once. A name that no command has is refused with "Command NAME not found".
    void invoke(PageCall call);

private:
    const std::map<std::string, Command, std::less<>> m_commands;
    WindowShell& m_shell;
    CallQueue m_inline, m_in_order;
};
