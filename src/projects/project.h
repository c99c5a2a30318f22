// The project store: one folder for each project, <projects folder>/<type folder>/<name>/, with project.json
// in it.
//
// A record is one free JSON object that several subjects extend by members of their own. It is changed only
// through change_project() and the functions built on it: they load, change and save under the project's
// lock, so that two writers never undo each other. Any thread may call.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "projects/project_type.h"

namespace fs = std::filesystem;

// Once, at the start of the program: removes what a crash left half made or half deleted, and from then on
// mends the paths in the records when the user's files move at a sign-in. `progress` puts into each record
// that is read how much of its work is done, as "progress_pct" and "complete_step".
void open_project_store(void (*progress)(Json& record) = nullptr);

// ---- Reading ----

// The record as stored, and the members that exist only on reading: project_dir, video_dir, a tool's
// source_path, and progress_pct where it can be computed. Nothing when no project has the id.
std::optional<Json> load_project_record(const std::string& id);
std::optional<fs::path> project_dir_by_id(const std::string& id);

// Fails where the folder for projects lies elsewhere and is gone, say with its disk.
Result<> check_projects_folder();
// To be asked wherever a project is not found: fails where it may well be there, but is out of reach with its
// disk, or its record cannot be read just now.
Result<> check_project_in_reach(const std::string& id);
// That reason, else "[ERR_PROJECT_NOT_FOUND] Project not found".
std::unexpected<ErrorText> project_not_found(const std::string& id);

// The projects in one type's folder, newest first, with progress_pct and project_dir. What cannot be read is
// logged and left out. The records are the store's own: pages ask every few seconds.
std::vector<std::shared_ptr<const Json>> list_project_records(ProjectType type);

// ---- Work on a project ----

// A record tells the end of the work a moment before that lets go of the project's folder: waits for it.
void wait_for_ended_work(const std::string& id);
// The record speaks of work, and nothing in this program does any: a killed one has left it so.
bool is_work_interrupted(const std::string& id);

// ---- Changing ----

// `change` works on the record as stored; "updated_at" is renewed. Fails with "Project not found" or the
// reason why it could not be saved, with the file as it was.
Result<> change_project(const std::string& id, const std::function<void(Json& record)>& change);
Result<> update_project_status(const std::string& id, ProjectStatus status);
// Sets the members of `fields`, also in the editor's copy of the record when there is one.
Result<> update_project_fields(const std::string& id, const Json& fields);
// For what must not get lost, such as how a run has ended: when the disk is full or away, every reader gets
// the members all the same, and they are written as soon as it takes them.
void store_project_fields_surely(const std::string& id, const Json& fields);

// ---- Making, renaming, deleting ----

Result<> validate_project_name(std::string_view name);
// Makes the folder, copies "source_file" into it and answers the record. `stop` ends the copying; `progress`
// hears how much is copied, in percent.
Result<Json> create_project_files(const Json& data, std::stop_token stop = {},
                                  const std::function<void(int percent)>& progress = {});
Result<> rename_project_files(const std::string& id, const std::string& name);
Result<> delete_project_files(const std::string& id);
