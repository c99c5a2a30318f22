// Files and folders that a run, a tool or a download is working on. The system would let them be renamed or
// deleted under the work, which then writes to a path that nobody looks at; this keeps them in place.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>

#include "base/result.h"

// Held by the work for as long as it needs the path.
class PathUse
{
public:
    // Fails when nothing is at `path`: it may have been moved away just before.
    static Result<PathUse> begin(const std::filesystem::path& path);
    PathUse(PathUse&& other) noexcept;
    PathUse& operator=(PathUse&& other) noexcept;
    ~PathUse();

private:
    explicit PathUse(std::filesystem::path path) : m_path(std::move(path)) {}
    std::filesystem::path m_path; // empty when moved from
};

bool is_in_use(const std::filesystem::path& path);
// False when somebody still uses it after `time`.
bool wait_until_unused(const std::filesystem::path& path, std::chrono::milliseconds time);

// Runs `change`, a short one such as a rename, while nobody can begin to use `path`. False, and nothing done,
// when it, something below it or something that it lies in is in use already.
bool change_unless_in_use(const std::filesystem::path& path, const std::function<void()>& change);
