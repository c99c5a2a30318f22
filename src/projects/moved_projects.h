// Records name files by their whole paths: a source, a result. When those move, the records follow.
#pragma once

#include <string>
#include <vector>

#include "base/moved_paths.h"
#include "projects/record_files.h"

// In the record of a project that is being renamed: its new name, before the folder has it.
inline constexpr const char* RENAMED_TO = "renamed_to";
// The same record, unless a killed program had moved the folder and no more.
SharedRecord finish_rename(const std::filesystem::path& folder, SharedRecord record);

// In one project's record and in the editor's copy of it.
void follow_moved_files_in(const std::string& id, const std::vector<MovedPath>& moved);
// In all projects of the current user.
void follow_moved_files(const std::vector<MovedPath>& moved);
