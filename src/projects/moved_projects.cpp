#include "projects/moved_projects.h"

#include "base/files.h"
#include "base/log.h"
#include "projects/project.h"
#include "projects/record_files.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::project_meta";

Result<> follow_in_edit_copy(const std::string& id, const std::vector<MovedPath>& moved)
{
    auto lock = lock_project(id);
    std::optional<StoredProject> project = find_project(id);
    fs::path file = project ? project->folder / "project_edit.json" : "";
    if (!project || is_missing(file))
        return {};
    Json copy = TRY(read_json_file(file));
    return follow_moved_paths(copy, moved) ? write_user_file(file, pretty_json_text(copy)) : Result<>{};
}

// A project's name is that of its folder.
void follow_new_names(const std::vector<MovedPath>& moved)
{
    for (const auto& [from, to] : moved) {
        Result<SharedRecord> record = read_record(to);
        if (!record || from.filename() == to.filename())
            continue;
        std::string id = member_or(**record, "id", "");
        auto rename = [&](Json& stored) { stored["name"] = to.filename().string(); };
        if (Result<> saved = change_project(id, rename); !saved)
            log_warn(LOG, "[ProjectMeta] Project {} keeps its old name: {}", id, saved.error());
    }
}

}

SharedRecord finish_rename(const fs::path& folder, SharedRecord record)
{
    const std::string name = member_or(*record, RENAMED_TO, "");
    if (name.empty() || folder.filename() != name)
        return record;
    const std::string id = member_or(*record, "id", ""), before = member_or(*record, "name", "");
    Result<> saved = change_project(id, [&](Json& stored) {
        stored["name"] = name;
        stored.erase(RENAMED_TO);
    });
    if (!saved) {
        log_warn(LOG, "[ProjectMeta] Project {} keeps its old name: {}", id, saved.error());
        return record;
    }
    follow_moved_files_in(id, {{folder.parent_path() / before, folder}});
    return read_record(folder).value_or(record);
}

void follow_moved_files_in(const std::string& id, const std::vector<MovedPath>& moved)
{
    std::optional<StoredProject> project = find_project(id);
    if (Json record = project ? *project->record : Json(); follow_moved_paths(record, moved))
        if (Result<> saved = change_project(id, [&](Json& stored) { follow_moved_paths(stored, moved); });
            !saved)
            log_warn(LOG, "[ProjectMeta] The paths of project {} are out of date: {}", id, saved.error());
    if (Result<> saved = follow_in_edit_copy(id, moved); !saved)
        log_warn(LOG, "[ProjectMeta] The paths of the edited project {} are out of date: {}", id,
                 saved.error());
}

void follow_moved_files(const std::vector<MovedPath>& moved)
{
    follow_new_names(moved);
    for (ProjectType type : PROJECT_TYPES)
        for (const auto& record : list_project_records(type))
            follow_moved_files_in(member_or(*record, "id", ""), moved);
}
