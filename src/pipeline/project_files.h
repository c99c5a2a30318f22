// What the steps of a run leave in a project's folder.
#pragma once

#include <filesystem>
#include <span>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace fs = std::filesystem;

// Removes what a step left behind half done, or what is to be made anew; never the source video. For the
// names see FlowStep::outputs.
void clean_outputs(std::span<const std::string_view> outputs, const fs::path& project_dir,
                   const Json& record);

// A file that was moved aside rather than deleted: keeps the newest five of its kind.
void prune_preserved_outputs(const fs::path& folder, std::string_view name);

// Removes half-written files of a program that was killed.
void clean_abandoned_files(const fs::path& project_dir);
