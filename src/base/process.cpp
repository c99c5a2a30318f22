#include "base/process.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <mutex>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/child_guard.h"

extern char** environ;

struct ChildProcess::State {
    explicit State(pid_t pid_) : pid(pid_) {}

    // Until the child is reaped its number cannot belong to anybody else.
    void kill() noexcept
    {
        std::lock_guard held(lock);
        killed = true;
        if (!reaped)
            ::killpg(pid, SIGKILL);
    }
    int wait()
    {
        siginfo_t ended;
        while (::waitid(P_PID, static_cast<id_t>(pid), &ended, WEXITED | WNOWAIT) != 0 && errno == EINTR)
            ;
        std::lock_guard held(lock);
        if (reaped)
            return exit_code;
        if (killed)
            ::killpg(pid, SIGKILL); // what the child started while it was being killed
        release_children_of(pid);
        int status = 0;
        while (::waitpid(pid, &status, 0) < 0 && errno == EINTR)
            ;
        reaped = true;
        exit_code = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
        return exit_code;
    }

    const pid_t pid;
    std::mutex lock;
    bool killed = false; // guarded by lock, as are the next two
    bool reaped = false;
    int exit_code = 0;
};

namespace {

struct SpawnSettings {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;

    SpawnSettings()
    {
        ::posix_spawn_file_actions_init(&files);
        ::posix_spawnattr_init(&attributes);
        ::posix_spawnattr_setflags(&attributes,
                                   POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
        ::posix_spawnattr_setpgroup(&attributes, 0);
        sigset_t signals;
        ::sigemptyset(&signals);
        ::posix_spawnattr_setsigmask(&attributes, &signals);
        ::sigaddset(&signals, SIGPIPE); // we ignore it, a child should not
        ::posix_spawnattr_setsigdefault(&attributes, &signals);
    }
    ~SpawnSettings()
    {
        ::posix_spawn_file_actions_destroy(&files);
        ::posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    void connect(ChildStream kind, int pipe_end, int child_file)
    {
        if (kind == ChildStream::Pipe)
            ::posix_spawn_file_actions_adddup2(&files, pipe_end, child_file);
        else
            ::posix_spawn_file_actions_addopen(&files, child_file, "/dev/null",
                                               child_file == 0 ? O_RDONLY : O_WRONLY, 0);
    }
};

std::vector<char*> pointers_to(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

std::vector<std::string> environment_with(const std::vector<std::pair<std::string, std::string>>& added)
{
    std::vector<std::string> variables;
    for (char** variable = environ; *variable; variable++) {
        std::string_view name = std::string_view(*variable).substr(0, std::string_view(*variable).find('='));
        if (std::ranges::none_of(added, [&](const auto& pair) { return pair.first == name; }))
            variables.emplace_back(*variable);
    }
    for (const auto& [name, value] : added)
        variables.push_back(name + "=" + value);
    return variables;
}

std::mutex children_lock;
std::vector<std::weak_ptr<void>> children; // guarded by children_lock; each a ChildProcess::State

}

ChildProcess::ChildProcess(std::shared_ptr<State> state) : m_state(std::move(state)) {}

Result<ChildProcess> ChildProcess::start(const ProcessOptions& options)
{
    Pipe input, output, errors;
    if ((options.input == ChildStream::Pipe && !input.open()) ||
        (options.output == ChildStream::Pipe && !output.open()) ||
        (options.errors == ChildStream::Pipe && !errors.open()))
        return failure("{}", system_error(errno));

    SpawnSettings settings;
    settings.connect(options.input, input.read, 0);
    settings.connect(options.output, output.write, 1);
    settings.connect(options.errors, errors.write, 2);
    ::posix_spawn_file_actions_addclosefrom_np(&settings.files, 3);
    if (!options.folder.empty())
        ::posix_spawn_file_actions_addchdir_np(&settings.files, options.folder.c_str());

    std::vector<std::string> arguments = options.arguments;
    std::vector<std::string> variables = environment_with(options.environment);
    pid_t pid = 0;
    int error = ::posix_spawnp(&pid, arguments.at(0).c_str(), &settings.files, &settings.attributes,
                               pointers_to(arguments).data(), pointers_to(variables).data());
    if (error != 0)
        return failure("{}", system_error(error));

    guard_children_of(pid);
    auto state = std::make_shared<State>(pid);
    {
        std::lock_guard lock(children_lock);
        std::erase_if(children, [](const auto& child) { return child.expired(); });
        children.push_back(state);
    }
    ChildProcess child(std::move(state));
    child.m_input = std::move(input.write);
    child.m_output = std::move(output.read);
    child.m_errors = std::move(errors.read);
    return child;
}

ChildProcess::~ChildProcess()
{
    if (!m_state)
        return; // moved from
    m_state->kill();
    m_state->wait();
}

int ChildProcess::wait()
{
    return m_state->wait();
}

void ChildProcess::kill() noexcept
{
    m_state->kill();
}

int ChildProcess::pid() const
{
    return m_state->pid;
}

void kill_all_children() noexcept
{
    std::lock_guard lock(children_lock);
    for (const auto& child : children)
        if (auto state = std::static_pointer_cast<ChildProcess::State>(child.lock()))
            state->kill();
}

Result<ProcessResult> run_process(ProcessOptions options, std::stop_token stop, const ProcessWatch& watch)
{
    options.output = options.errors = ChildStream::Pipe;
    return follow_process(TRY(ChildProcess::start(options)), std::move(stop), watch);
}

Result<ProcessResult> follow_process(ChildProcess child, std::stop_token stop, const ProcessWatch& watch)
{
    // Declared last, so that it cannot outlive the child.
    std::stop_callback kill_on_stop(stop, [&] { child.kill(); });
    child.close_input();

    ProcessResult result;
    struct Stream {
        std::string& kept;
        const std::function<void(std::string_view)>& watcher;
    };
    Stream streams[] = {{result.output, watch.output}, {result.errors, watch.errors}};
    pollfd files[] = {{child.output(), POLLIN, 0}, {child.errors(), POLLIN, 0}};
    std::vector<char> buffer(1 << 16);
    while (files[0].fd >= 0 || files[1].fd >= 0) {
        if (::poll(files, 2, -1) < 0 && errno != EINTR)
            return failure("{}", system_error(errno));
        for (std::size_t index : {0, 1}) {
            if (files[index].fd < 0 || !files[index].revents)
                continue;
            ssize_t got = ::read(files[index].fd, buffer.data(), buffer.size());
            if (got < 0 && errno == EINTR)
                continue;
            if (got <= 0) {
                files[index].fd = -1; // poll passes over it from now on
                continue;
            }
            std::string_view piece(buffer.data(), static_cast<std::size_t>(got));
            if (streams[index].watcher)
                streams[index].watcher(piece);
            else
                streams[index].kept.append(piece);
        }
    }
    result.exit_code = child.wait();
    return result;
}

bool write_all(int file, std::string_view bytes)
{
    while (!bytes.empty()) {
        ssize_t written = ::write(file, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return false;
        bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

std::size_t read_full(int file, char* buffer, std::size_t size)
{
    std::size_t filled = 0;
    while (filled < size) {
        ssize_t got = ::read(file, buffer + filled, size - filled);
        if (got < 0 && errno == EINTR)
            continue;
        if (got <= 0)
            break;
        filled += static_cast<std::size_t>(got);
    }
    return filled;
}
