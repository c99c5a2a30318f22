#include "diagnostics/program_facts.h"

#include <chrono>

#include "base/guarded.h"
#include "base/log.h"
#include "base/system.h"

extern const char* const BUILD_COMMIT;
extern const char* const BUILD_TIME;

namespace {

const auto APP_START_TIME = std::chrono::steady_clock::now();

Guarded<std::string> compute_device;

}

JsonRecord get_version()
{
    return {
        {"app_name", "Lumastra"},     {"build_time", BUILD_TIME},
        {"copyright", "© Lumastra"},  {"compute_device", compute_device.copy()},
        {"git_commit", BUILD_COMMIT}, {"platform", SYSTEM_DISPLAY_NAME},
        {"version", APP_VERSION},
    };
}

void set_compute_device(std::string name)
{
    compute_device.set(std::move(name));
}

JsonRecord get_performance_metrics()
{
    using namespace std::chrono;
    auto uptime = duration_cast<seconds>(steady_clock::now() - APP_START_TIME);
    return {{"memory_mb", 0.0}, {"cpu_percent", 0.0}, {"uptime_secs", uptime.count()}};
}

void log_page_message(const std::optional<std::string>& level, const std::string& message)
{
    constexpr std::pair<std::string_view, LogLevel> LEVELS[] = {
        {"error", LogLevel::Error},
        {"warn", LogLevel::Warn},
        {"warning", LogLevel::Warn},
        {"debug", LogLevel::Debug},
    };
    LogLevel wanted = LogLevel::Info;
    for (auto [name, known] : LEVELS)
        if (level == name)
            wanted = known;
    log_at(wanted, "lumastra_lib::services::system", "[Frontend] {}", message);
}
