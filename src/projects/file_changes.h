// Several files of a project that change together: all of them do, or none, also when the program is killed
// half way.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/result.h"

// By the files' names in the project's folder ("srt/original.srt"); nothing removes the file.
using FileChanges = std::map<std::string, std::optional<std::string>>;

// The caller holds the project's lock, see open_edited_project().
Result<> change_files(const std::filesystem::path& project_folder, const FileChanges& changes);

// Brings to an end what a killed program had begun. A journal that names anything outside the project's
// folder is set aside, and nothing of it done.
Result<> finish_interrupted_change(const std::filesystem::path& project_folder);
