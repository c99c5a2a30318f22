// The file dialogs that pages open. Each returns when the user has closed it: for tasks.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shell/window_shell.h"

// Nothing when the user cancels. Films and pictures that were chosen may be loaded by the pages from then on,
// and what lies beside them.
std::optional<std::string> browse_file(WindowShell& shell);
std::optional<std::string> browse_video_file(WindowShell& shell);
std::optional<std::string> browse_image_file(WindowShell& shell);
std::optional<std::string> browse_video_or_image_file(WindowShell& shell);
std::optional<std::string> browse_audio_file(WindowShell& shell);
std::vector<std::string> browse_multiple_videos(WindowShell& shell);
std::optional<std::string> browse_directory(WindowShell& shell, const std::optional<std::string>& start_path);
std::optional<std::string> pick_save_file(WindowShell& shell, const std::optional<std::string>& title,
                                          const std::optional<std::string>& default_path,
                                          const std::optional<std::vector<FileFilter>>& filters);

// Any other dialog. What is chosen stays closed to the pages.
std::vector<std::string> pick_paths(WindowShell& shell, const FileDialog& dialog);
