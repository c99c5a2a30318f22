// What the steps of a run leave in a project's folder.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace fs = std::filesystem;

struct FlowStep;

// Removes what a step left behind half done, or what it is to make anew; never the source video.
void clean_step_outputs(const FlowStep& step, const fs::path& project_dir, const Json& record);

// A file that was moved aside rather than deleted: keeps the newest five of its kind.
void prune_preserved_outputs(const fs::path& folder, std::string_view name);

// Removes half-written files of a program that was killed.
void clean_abandoned_files(const fs::path& project_dir);
