// The system's own file dialogs.
#pragma once

#include <filesystem>
#include <vector>

#include "shell/window_shell.h"

// Waits for the user; empty when cancelled.
std::vector<std::filesystem::path> choose_files(const FileDialog& dialog);
