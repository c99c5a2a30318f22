// What the program says about itself: on the about page, and beside error reports.
#pragma once

#include <chrono>
#include <optional>
#include <string>

struct ProgramFacts {
    std::string build_time, git_commit;
    std::string compute_device; // what models run on; found out after the start
    std::chrono::seconds uptime{};
};
ProgramFacts program_facts();
void set_compute_device(std::string name);

// Lines of the pages in the program's log. Levels: "error", "warn", "warning", "debug"; all else is "info".
void log_page_message(const std::optional<std::string>& level, const std::string& message);
