#include "diagnostics/program_facts.h"

#include "base/guarded.h"
#include "base/log.h"

extern const char* const BUILD_COMMIT;
extern const char* const BUILD_TIME;

namespace {

const auto APP_START_TIME = std::chrono::steady_clock::now();

Guarded<std::string> compute_device;

}

ProgramFacts program_facts()
{
    auto uptime = std::chrono::steady_clock::now() - APP_START_TIME;
    return {BUILD_TIME, BUILD_COMMIT, compute_device.copy(),
            std::chrono::duration_cast<std::chrono::seconds>(uptime)};
}

void set_compute_device(std::string name)
{
    compute_device.set(std::move(name));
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
