#include "diagnostics/crash_reports.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include <unistd.h>

#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"
#include "net/url.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::crash_reporter";
constexpr std::size_t SUMMARY_LINES = 20;
constexpr std::size_t LONGEST_ID = 64;

std::atomic<std::uint16_t> CRASH_REPORT_SEQUENCE = 0;

constexpr std::string_view SENSITIVE_PREFIXES[] = {"LUMASTRA_", "AWS_", "STRIPE_"};
constexpr std::string_view SENSITIVE_WORDS[] = {"SECRET",  "TOKEN",   "PASSWORD",
                                                "API_KEY", "PRIVATE", "CREDENTIAL"};

bool is_sensitive(const std::string& variable)
{
    std::string name = to_upper(variable);
    return std::ranges::any_of(SENSITIVE_PREFIXES, [&](auto prefix) { return name.starts_with(prefix); }) ||
           std::ranges::any_of(SENSITIVE_WORDS, [&](auto word) { return name.contains(word); });
}

std::string environment_lines()
{
    std::string lines;
    for (char** entry = environ; *entry; entry++) {
        std::string variable = replace_invalid_utf8(*entry);
        std::string name = variable.substr(0, variable.find('='));
        std::string value = variable.substr(std::min(name.size() + 1, variable.size()));
        lines +=
            fmt::format("{}={}\n", name, is_sensitive(name) ? "[FILTERED]" : mask_url_credentials(value));
    }
    return lines;
}

std::string report_text(const Fault& fault)
{
    std::string time = format_local_time(std::chrono::system_clock::now(), "%Y-%m-%dT%H:%M:%S%z");
    time.insert(time.end() - 2, ':'); // the offset as "+01:00"
    return fmt::format("=== Lumastra Crash Report ===\n"
                       "Timestamp: {}\nVersion: {}\nPlatform: {}\nArch: {}\n\n"
                       "=== Panic Info ===\nLocation: {}\nMessage: {}\n\n"
                       "=== Stack Trace ===\n{}\n=== Environment ===\n{}",
                       time, APP_VERSION, SYSTEM_NAME, SYSTEM_ARCHITECTURE, fault.location, fault.message,
                       fault.stack_trace, environment_lines());
}

// The log may be what failed. Unlike the library's own print this never throws, also without a standard
// error.
template <class... Args>
void say(fmt::format_string<Args...> text, Args&&... args)
{
    std::fputs((fmt::format(text, std::forward<Args>(args)...) + "\n").c_str(), stderr);
}

fs::path marker_file()
{
    return crash_dir() / "pending_crash_report";
}

// The report that the marker names, when it is one of ours. A marker that can never lead to one is removed.
std::optional<fs::path> pending_report(const std::string& named)
{
    std::error_code error;
    auto forget_marker = [&] {
        fs::remove(marker_file(), error);
        return std::nullopt;
    };
    fs::path report = named;
    if (!path_exists(report))
        return forget_marker();
    if (!is_inside(crash_dir(), report)) {
        log_warn(LOG, "[CrashReporter] Invalid crash path (outside crash dir): {}", named);
        return forget_marker();
    }
    std::string name = report.filename().string();
    if (!name.starts_with("crash_") || !name.ends_with(".txt")) {
        log_warn(LOG, "[CrashReporter] Crash filename doesn't match expected pattern: {}", name);
        return forget_marker();
    }
    return report;
}

std::string first_lines(std::string_view text, std::size_t count)
{
    std::vector<std::string_view> lines = split_lines(text);
    lines.resize(std::min(lines.size(), count));
    return fmt::to_string(fmt::join(lines, "\n"));
}

}

fs::path crash_dir()
{
    return app_data_dir() / "crashes";
}

std::optional<fs::path> write_crash_report(const Fault& fault)
{
    std::error_code error;
    fs::create_directories(crash_dir(), error);
    if (error) {
        say("[CrashReporter] Failed to create crash log directory: {}", error.message());
        return {};
    }
    std::string time = format_local_time(std::chrono::system_clock::now(), "%Y%m%d_%H%M%S");
    fs::path report = crash_dir() / fmt::format("crash_{}_{:04}.txt", time, CRASH_REPORT_SEQUENCE++);
    if (Result<> written = write_file_atomic(report, report_text(fault), 0600); !written) {
        say("[CrashReporter] Failed to write crash log: {}", written.error());
        return {};
    }
    say("[CrashReporter] Crash log written to: {}", report.string());
    (void)write_file_atomic(marker_file(), report.string());
    return report;
}

std::optional<CrashReport> check_crash_report()
{
    Result<std::string> marker = read_file(marker_file());
    if (!marker || !is_valid_utf8(*marker))
        return {};
    std::string named(trim(*marker));
    std::optional<fs::path> report = pending_report(named);
    if (!report)
        return {};
    Result<std::string> text = read_file(*report);
    if (!text) {
        log_error(LOG, "[CrashReporter] Failed to read crash log: {}", text.error());
        return {};
    }
    std::error_code ignored;
    fs::remove(marker_file(), ignored);
    return CrashReport{report->stem().string(), first_lines(replace_invalid_utf8(*text), SUMMARY_LINES),
                       named};
}

std::optional<std::string> get_crash_report_content(const std::string& report_id)
{
    bool plain = std::ranges::all_of(to_code_points(report_id), [](char32_t character) {
        return is_alphanumeric(character) || character == '-' || character == '_';
    });
    if (!report_id.starts_with("crash_") || report_id.size() > LONGEST_ID || !plain) {
        log_warn(LOG, "[CrashReporter] Invalid report_id: {}", report_id);
        return {};
    }
    Result<std::string> text = read_file(crash_dir() / (report_id + ".txt"));
    if (!text || !is_valid_utf8(*text))
        return {};
    return *std::move(text);
}
