#include "base/path_use.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>

#include "base/files.h"

namespace {

std::mutex uses_lock;
std::list<fs::path> uses; // guarded by uses_lock; one entry for each holder
std::condition_variable use_ended;

bool has_user(const fs::path& path) // needs uses_lock
{
    return std::ranges::any_of(uses, [&](const fs::path& used) {
        return begins_with_folder(used, path) || begins_with_folder(path, used);
    });
}

}

Result<PathUse> PathUse::begin(const fs::path& path)
{
    std::lock_guard lock(uses_lock);
    if (!path_exists(path))
        return failure("Path not found: {}", path.string());
    PathUse use(resolved_path(path));
    uses.push_back(use.m_path);
    return use;
}

PathUse::PathUse(PathUse&& other) noexcept
{
    m_path.swap(other.m_path);
}

PathUse& PathUse::operator=(PathUse&& other) noexcept
{
    m_path.swap(other.m_path);
    return *this;
}

PathUse::~PathUse()
{
    if (m_path.empty())
        return;
    {
        std::lock_guard lock(uses_lock);
        uses.erase(std::ranges::find(uses, m_path));
    }
    use_ended.notify_all();
}

bool is_in_use(const fs::path& path)
{
    return !wait_until_unused(path, {});
}

bool wait_until_unused(const fs::path& path, std::chrono::milliseconds time)
{
    const fs::path resolved = resolved_path(path);
    std::unique_lock lock(uses_lock);
    return use_ended.wait_for(lock, time, [&] { return !has_user(resolved); });
}

bool change_unless_in_use(const fs::path& path, const std::function<void()>& change)
{
    std::lock_guard lock(uses_lock);
    if (has_user(resolved_path(path)))
        return false;
    change();
    return true;
}
