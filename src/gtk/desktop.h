// The user's desktop beyond our windows, reached over D-Bus. Where no desktop listens, nothing happens.
#pragma once

#include <optional>
#include <string>

#include "base/result.h"

Result<> open_with_default_program(const std::string& uri);
std::optional<std::string> desktop_theme(); // "light" or "dark"; nothing when neither is preferred
void show_launcher_progress(std::optional<double> fraction);
