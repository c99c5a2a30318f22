#include "base/system.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"

const char* const APP_VERSION = LUMASTRA_VERSION;

std::optional<std::string> environment_variable(const char* name)
{
    const char* value = std::getenv(name);
    if (!value || !is_valid_utf8(value))
        return {};
    return value;
}

namespace {

// Lines such as "MemTotal:  16318480 kB", in bytes by name.
std::map<std::string, std::uint64_t> read_memory_figures(const char* file)
{
    std::map<std::string, std::uint64_t> figures;
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream fields(line);
        std::string name;
        if (std::uint64_t kilobytes; fields >> name >> kilobytes)
            figures[name.substr(0, name.find(':'))] = kilobytes * 1024;
    }
    return figures;
}

}

MemoryStatus memory_status()
{
    auto figures = read_memory_figures("/proc/meminfo");
    return {figures["MemTotal"], figures["MemAvailable"] + figures["SwapFree"]};
}

std::string describe_memory_status()
{
    auto system = read_memory_figures("/proc/meminfo");
    auto process = read_memory_figures("/proc/self/status");
    auto megabytes = [](std::uint64_t bytes) { return bytes >> 20; };
    return fmt::format("phys {}/{}MB commit {}/{}MB proc {}(peak ?)/{}(peak {})MB",
                       megabytes(system["MemAvailable"]), megabytes(system["MemTotal"]),
                       megabytes(system["MemAvailable"] + system["SwapFree"]),
                       megabytes(system["MemTotal"] + system["SwapTotal"]),
                       megabytes(process["RssAnon"] + process["VmSwap"]), megabytes(process["VmRSS"]),
                       megabytes(process["VmHWM"]));
}

void mem_probe(std::uint64_t number, std::string_view marker)
{
    constexpr const char* LOG = "lumastra_lib::services::mem_probe";
    if (log_enabled(LogLevel::Info, LOG))
        log_info(LOG, "[MemProbe] #{} {}: {}", number, marker, describe_memory_status());
}
