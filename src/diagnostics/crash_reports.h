// A fatal error leaves a report in the folder "crashes"; the next start shows it once.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

std::filesystem::path crash_dir();

// From now on every fault writes a report: one that ends the process, and one that ends only a task.
void init_crash_reporter();

struct Fault {
    std::string location; // a source line, a function or a task
    std::string message;
    std::string stack_trace;
};
// Gives the report's path. Values of the environment that look secret are left out.
std::optional<std::filesystem::path> write_crash_report(const Fault& fault);

struct CrashReport {
    std::string id;      // the file's name without its extension
    std::string summary; // the first 20 lines
    std::string path;
};

// The newest report that was not shown yet; each is given once.
std::optional<CrashReport> check_crash_report();
std::optional<std::string> get_crash_report_content(const std::string& report_id);
