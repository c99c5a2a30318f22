// The project.json files behind the store: where they lie, what they hold. For this folder only.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "projects/project_type.h"

namespace fs = std::filesystem;

// A record as read, with project_dir and the computed progress_pct.
using SharedRecord = std::shared_ptr<const Json>;

struct StoredProject {
    fs::path folder;
    SharedRecord record;
};

// See open_project_store(). What was read before keeps its old progress.
using ProgressReader = void (*)(Json& record);
void set_progress_reader(ProgressReader reader);

Result<Json> read_record_file(const fs::path& file); // what is no JSON object fails

// Serves from memory for as long as the file is the one last read: however the file is changed, nobody has
// to tell. A damaged file is logged once.
Result<SharedRecord> read_record(const fs::path& folder);

// Replaces the file whole, without the members that exist only on reading. A change of progress alone may be
// lost in a power cut: it comes every few seconds.
enum class Change { All, Progress };
Result<> write_record(const fs::path& folder, Json record, Change change = Change::All);

// In all folders where projects may lie, also those of other users.
std::optional<StoredProject> find_project(const std::string& id);

// Whether projects were read from below this folder since the program began.
bool had_projects(const fs::path& folder);

// Held over load, change and save of one project, and while its folder moves.
std::unique_lock<std::mutex> lock_project(const std::string& id);

// Loads, changes and saves; the caller holds lock_project(id). A file that was damaged while the program runs
// is set aside, and the last good record continues. Answers the project's folder.
Result<fs::path> change_record(const std::string& id, const std::function<void(Json& record)>& change);

// Members that a project's file could not take. Every reader gets them, and the next change that can be saved
// writes them too.
void keep_unwritten(const std::string& id, const Json& fields);
void forget_unwritten(const std::string& id);
bool has_unwritten(const std::string& id);

// Where a project that is being made or deleted can lie; on the disk of the projects, so that a rename does
// the rest. Nothing is there yet. What a crash leaves is removed at the next start.
Result<fs::path> unfinished_place(const fs::path& projects_folder);
std::vector<fs::path> unfinished_folders(const fs::path& projects_folder);
