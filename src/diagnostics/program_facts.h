// What the program says about itself: on the about page, and beside error reports.
#pragma once

#include <string>

#include "base/json.h"

JsonRecord get_version();
void set_compute_device(
    std::string name); // what models run on, as the about page shows it; found out after the start
JsonRecord get_performance_metrics(); // memory and processor are not measured and always 0

// Lines of the pages in the program's log. Levels: "error", "warn", "warning", "debug"; all else is "info".
void log_page_message(const std::optional<std::string>& level, const std::string& message);
