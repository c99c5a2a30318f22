#include "settings/log_setup.h"

#include <chrono>

#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::logger";
constexpr const char* FILTER_VARIABLE = "LUMASTRA_LOG";
constexpr int LOG_RETENTION_DAYS = 30;

fs::path log_folder()
{
    fs::path chosen = get_config_string("log_dir");
    if (path_exists(chosen) || (chosen.has_parent_path() && path_exists(chosen.parent_path())))
        return chosen;
    return app_data_dir() / "logs";
}

}

Result<> init_logger()
{
    fs::path folder = log_folder();
    std::error_code error;
    fs::create_directories(folder, error);
    if (error)
        fmt::print(stderr, "Failed to create log directory: {}\n", error.message());
    cleanup_expired_logs(folder);
    const char* filter = std::getenv(FILTER_VARIABLE);
    TRY(open_log(folder, filter ? filter : "info"));
    log_info(LOG, "[Logger] Log system initialized, log directory: {}", folder.string());
    return {};
}

void cleanup_expired_logs(const fs::path& folder)
{
    constexpr std::string_view PREFIX = "lumastra.log.";
    constexpr std::size_t DATE_LENGTH = 10;
    auto now = fs::file_time_type::clock::now();
    int deleted = 0;
    for (const fs::path& file : folder_entries(folder)) {
        std::string name = file.filename().string();
        if (!name.starts_with(PREFIX) || name.size() != PREFIX.size() + DATE_LENGTH)
            continue;
        std::error_code unknown;
        auto modified = fs::last_write_time(file, unknown);
        if (unknown || now - modified <= std::chrono::days(LOG_RETENTION_DAYS))
            continue;
        if (fs::remove(file, unknown)) {
            deleted++;
            log_debug(LOG, "[Logger] Deleted expired log: {}", file.string());
        } else {
            log_warn(LOG, "[Logger] Failed to delete expired log {}: {}", file.string(), unknown.message());
        }
    }
    if (deleted > 0)
        log_info(LOG, "[Logger] Cleaned up {} expired log files (retention: {} days)", deleted,
                 LOG_RETENTION_DAYS);
}
