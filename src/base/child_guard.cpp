#include "base/child_guard.h"

#include <cerrno>

#include <spawn.h>
#include <sys/wait.h>

#include <fmt/format.h>

#include "base/open_file.h"
#include "base/process.h"

extern char** environ;

namespace {

// The shell ends at once; what it leaves behind is no child of ours.
constexpr const char* GUARD = R"(
trap '' HUP INT TERM
exec 3<&0
{
    groups=' '
    while read -r change group; do
        case $change in
            begins) groups="$groups$group " ;;
            ends) groups="${groups%% $group *} ${groups#* $group }" ;;
        esac
    done <&3
    for group in $groups; do kill -s KILL -- "-$group"; done
} &
)";

// Gives our end of the guard's pipe; nothing when there can be no guard.
OpenFile start_guard()
{
    Pipe pipe;
    if (!pipe.open())
        return {};
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawnattr_init(&attributes);
    ::posix_spawn_file_actions_adddup2(&files, pipe.read, 0);
    ::posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0);
    ::posix_spawn_file_actions_addopen(&files, 2, "/dev/null", O_WRONLY, 0);
    ::posix_spawn_file_actions_addclosefrom_np(&files, 3);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID); // what ends our group spares it
    char* const arguments[] = {const_cast<char*>("sh"), const_cast<char*>("-c"), const_cast<char*>(GUARD),
                               nullptr};
    pid_t pid;
    int error = ::posix_spawn(&pid, "/bin/sh", &files, &attributes, arguments, environ);
    ::posix_spawnattr_destroy(&attributes);
    ::posix_spawn_file_actions_destroy(&files);
    if (error != 0)
        return {};
    while (::waitpid(pid, nullptr, 0) < 0 && errno == EINTR)
        ;
    return std::move(pipe.write);
}

void tell(const char* change, pid_t group) noexcept
{
    static const OpenFile& guard = *new OpenFile(start_guard()); // stays open to the very end
    if (guard)
        (void)write_all(guard, fmt::format("{} {}\n", change, group)); // in one piece: it is short
}

}

void guard_children_of(pid_t group) noexcept
{
    tell("begins", group);
}

void release_children_of(pid_t group) noexcept
{
    tell("ends", group);
}
