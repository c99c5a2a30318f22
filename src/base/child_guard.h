// Ends our children when we are gone without having ended them: after a crash or a SIGKILL. A shell beside us
// knows their process groups and waits on a pipe that closes with our last breath.
#pragma once

#include <sys/types.h>

void guard_children_of(pid_t group) noexcept;
void release_children_of(pid_t group) noexcept; // before the group's number can belong to anybody else
