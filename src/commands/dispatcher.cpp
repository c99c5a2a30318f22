#include "commands/dispatcher.h"

#include <pthread.h>

#include "base/error_text.h"
#include "base/tasks.h"
#include "shell/permissions.h"

namespace {

std::map<std::string, Command, std::less<>> by_name(std::vector<Command> commands)
{
    std::map<std::string, Command, std::less<>> map;
    for (Command& command : commands)
        map.emplace(command.name, std::move(command));
    return map;
}

// Reads the arguments, runs the body, answers. An exception leaves the reply unanswered, which answers it.
void run_call(const Command& command, PageCall& call, WindowShell& shell, std::stop_token stop)
{
    Json payload = Json::binary({});
    if (!call.arguments.empty()) {
        Result<Json> parsed = parse_json(call.arguments);
        if (!parsed)
            return call.reply.answer(std::unexpected(std::move(parsed).error()));
        payload = *std::move(parsed);
    }
    call.reply.answer(command.body(payload, {shell, call.window, std::move(stop)}));
}

}

Reply::~Reply()
{
    send(failure("The command ended without an answer"));
}

void Reply::answer(const Result<JsonRecord>& result)
{
    if (result)
        send(json_text(*result));
    else
        send(std::unexpected(text_for_user(result.error())));
}

void Reply::send(Result<std::string> json)
{
    if (auto receiver = std::exchange(m_receiver, nullptr))
        receiver(std::move(json));
}

CallQueue::CallQueue(const char* thread_name, WindowShell& shell)
    : m_shell(shell), m_thread([this, thread_name](std::stop_token stop) {
          ::pthread_setname_np(::pthread_self(), thread_name);
          run_calls(std::move(stop));
      })
{}

void CallQueue::add(const Command& command, PageCall call)
{
    std::lock_guard lock(m_lock);
    m_waiting.push_back({&command, std::move(call)});
    m_arrived.notify_one();
}

void CallQueue::run_calls(std::stop_token stop)
{
    std::unique_lock lock(m_lock);
    while (m_arrived.wait(lock, stop, [&] { return !m_waiting.empty(); }) && !stop.stop_requested()) {
        Waiting next = std::move(m_waiting.front());
        m_waiting.pop_front();
        lock.unlock();
        run_guarded(next.command->name, [&] { run_call(*next.command, next.call, m_shell, stop); });
        lock.lock();
    }
}

Dispatcher::Dispatcher(std::vector<Command> commands, WindowShell& shell)
    : m_commands(by_name(std::move(commands))), m_shell(shell), m_inline("commands", shell),
      m_in_order("edits", shell)
{}

Dispatcher::~Dispatcher() = default;

void Dispatcher::invoke(PageCall call)
{
    Permission permission = permission_to_call(call.window, call.command);
    if (permission == Permission::Refused)
        return call.reply.answer(failure("Command {} not allowed by ACL", call.command));
    if (permission == Permission::NoSuchCommand)
        return call.reply.answer(failure("Command {} not found", call.command));
    auto found = m_commands.find(call.command);
    if (found == m_commands.end())
        return call.reply.answer(
            failure("Command {} {}", call.command,
                    is_window_service(call.command) ? "is not available on this system" : "not found"));
    const Command& command = found->second;
    if (command.runs == Runs::Task)
        return background_tasks().spawn(
            command.name, [this, &command, call = std::move(call)](std::stop_token stop) mutable {
                run_call(command, call, m_shell, std::move(stop));
            });
    (command.runs == Runs::Inline ? m_inline : m_in_order).add(command, std::move(call));
}
