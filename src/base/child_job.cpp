#include "base/child_job.h"

#include <map>

namespace {

constexpr const char* OPTION = "--child-job";

std::map<std::string, ChildJob::Body>& child_jobs()
{
    static std::map<std::string, ChildJob::Body> jobs;
    return jobs;
}

}

ChildJob::ChildJob(std::string name, Body body) : m_name(std::move(name))
{
    child_jobs()[m_name] = body;
}

std::vector<std::string> ChildJob::command(const std::vector<std::string>& arguments) const
{
    // This very program, also when an update has replaced its file.
    std::vector<std::string> all{"/proc/self/exe", OPTION, m_name};
    all.insert(all.end(), arguments.begin(), arguments.end());
    return all;
}

std::optional<int> run_child_job(const std::vector<std::string>& arguments)
{
    if (arguments.size() < 3 || arguments[1] != OPTION)
        return {};
    auto job = child_jobs().find(arguments[2]);
    return job == child_jobs().end() ? 1 : job->second({arguments.begin() + 3, arguments.end()});
}
