#include "projects/project.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>

#include "account/user_data.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/random.h"
#include "base/tasks.h"
#include "base/text.h"
#include "base/time.h"
#include "projects/moved_projects.h"
#include "projects/project_facts.h"
#include "projects/record_files.h"
#include "settings/config.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::services::project";
constexpr const char* META_LOG = "lumastra_lib::services::project_meta";

// A folder that the user has duplicated in a file manager: the record still names the original.
bool is_copy(const fs::path& folder, const Json& record)
{
    std::string name = member_or(record, "name", "");
    if (!is_plain_name(name) || folder.filename() == name)
        return false;
    Result<SharedRecord> original = read_record(folder.parent_path() / name);
    return original && (*original)->value("id", Json()) == record.value("id", Json());
}

// Older versions numbered their projects; ids are texts now.
bool needs_own_id(const fs::path& folder, const Json& record)
{
    return !record.value("id", Json()).is_string() || is_copy(folder, record);
}

// What cannot be rewritten keeps its id.
SharedRecord with_own_id(const fs::path& folder, SharedRecord record)
{
    if (!needs_own_id(folder, *record))
        return record;
    static std::mutex one_at_a_time; // two lists at once would give the project two ids
    std::lock_guard lock(one_at_a_time);
    record = read_record(folder).value_or(record);
    if (!needs_own_id(folder, *record))
        return record;
    Json renewed = *record;
    if (is_copy(folder, *record))
        renewed["name"] = replace_invalid_utf8(folder.filename().string());
    renewed["id"] = random_uuid();
    log_info(META_LOG, "[ProjectMeta] Migrating project ID: {} → {}", json_text(record->value("id", Json())),
             json_text(renewed["id"]));
    if (Result<> written = write_record(folder, std::move(renewed)); !written) {
        log_warn(META_LOG, "[ProjectMeta] ID migration of {} failed, keeping the old ID: {}",
                 folder.filename().string(), written.error());
        return record;
    }
    return read_record(folder).value_or(record);
}

bool is_listed(const Json& record)
{
    auto id = record.find("id");
    return id == record.end() || id->is_number() ||
           (id->is_string() && !id->get_ref<const std::string&>().empty());
}

std::string_view creation_time(const SharedRecord& record)
{
    auto time = record->find("creation_time");
    if (time == record->end() || !time->is_string())
        return "";
    return time->get_ref<const std::string&>();
}

// Records tell only the minute of their creation. In nanoseconds; 0 where the file system does not know.
std::int64_t birth_time(const fs::path& folder)
{
    struct statx facts = {};
    ::statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &facts);
    return facts.stx_btime.tv_sec * 1'000'000'000LL + facts.stx_btime.tv_nsec;
}

ProjectStatus status_of(const Json& record)
{
    return ProjectStatus{member_or(record, "status", 0)};
}

// The editor works on a copy of the record; what others change meanwhile must not be undone when it is
// committed.
Result<> mirror_into_edit_copy(const std::string& id, const fs::path& folder, const Json& fields)
{
    fs::path file = folder / "project_edit.json";
    if (is_missing(file))
        return {};
    std::optional<Json> copy = TRY(read_json_or_set_aside(file));
    if (!copy || !copy->is_object()) {
        log_error(LOG, "[Project] {} is unreadable; a new working copy starts from the authoritative record",
                  file.string());
        copy = TRY(read_json_file(folder / "project.json"));
    }
    copy->update(fields);
    (*copy)["updated_at"] = local_minute_text();
    TRY(write_user_file(file, pretty_json_text(*copy)));
    log_info(LOG, "[Project] Mirrored {} field(s) into working copy for project {}", fields.size(), id);
    return {};
}

}

void open_project_store(void (*progress)(Json& record))
{
    set_progress_reader(progress);
    fs::path projects = user_project_storage_path();
    log_info(LOG, "[Project] Current user: {}", get_config_string("current_user"));
    log_info(LOG, "[Project] Project storage path: {}", projects.string());
    on_user_data_moved(follow_moved_files);
    if (std::vector<fs::path> unfinished = unfinished_folders(projects); !unfinished.empty())
        background_tasks().spawn("unfinished", [unfinished](std::stop_token stop) {
            for (const fs::path& folder : unfinished)
                if (std::error_code error; !stop.stop_requested() && (fs::remove_all(folder, error), error))
                    log_warn(LOG, "[Project] Failed to remove {}: {}", folder.string(), error.message());
        });
}

std::optional<Json> load_project_record(const std::string& id)
{
    std::optional<StoredProject> project = find_project(id);
    if (!project)
        return {};
    Json record = *project->record;
    if (!record.contains("project_dir"))
        return record;
    std::error_code error;
    fs::path videos = project->folder / "video";
    record["video_dir"] = (fs::is_directory(videos, error) ? videos : project->folder).string();
    record.erase("source_path");
    if (is_tool_project(project_type_of(record))) {
        if (auto source = find_source_file(record, project->folder))
            record["source_path"] = source->string();
        if (auto output = find_tool_output(record, project->folder))
            record["output_path"] = output->string();
    }
    return record;
}

std::optional<fs::path> project_dir_by_id(const std::string& id)
{
    std::optional<StoredProject> project = find_project(id);
    return project ? std::optional(project->folder) : std::nullopt;
}

Result<> check_projects_folder()
{
    const fs::path folder = user_project_storage_path();
    std::error_code ignored;
    const bool is_ours = is_inside(app_data_dir(), folder); // where it is made when it is needed
    if (is_ours)
        fs::create_directories(folder, ignored);
    std::error_code unreadable; // as after its disk was pulled out
    const bool is_empty = fs::is_empty(folder, unreadable);
    const bool is_mount_point = !is_ours && is_empty && had_projects(folder);
    if (!unreadable && !is_mount_point)
        return {};
    const fs::path elsewhere = fs::read_symlink(folder, ignored);
    return coded_failure(ErrorKind::Unreadable, "ERR_PROJECTS_FOLDER_MISSING", "{}",
                         (elsewhere.empty() ? folder : elsewhere).string());
}

std::vector<std::shared_ptr<const Json>> list_project_records(ProjectType type)
{
    if (!check_projects_folder()) // a new one in its place would hide it once it is back
        return {};
    fs::path folder = user_project_storage_path() / project_type_folder(type);
    if (Result<> made = make_folder(folder); !made)
        log_error(META_LOG, "[ProjectMeta] Failed to create directory: {}", made.error());

    struct Listed {
        SharedRecord record;
        std::int64_t folder_birth;
    };
    std::vector<Listed> found;
    std::vector<fs::path> entries = folder_entries(folder);
    // One that is at work during a sign-in stays in sight.
    std::ranges::copy(held_back_projects(project_type_folder(type)), std::back_inserter(entries));
    for (const fs::path& entry : entries)
        if (Result<SharedRecord> record = read_record(entry); record && is_listed(**record))
            found.push_back(
                {with_own_id(entry, finish_rename(entry, *std::move(record))), birth_time(entry)});
    std::ranges::stable_sort(found, std::greater{}, [](const Listed& each) {
        return std::pair(creation_time(each.record), each.folder_birth);
    });
    std::vector<SharedRecord> records;
    for (Listed& each : found)
        records.push_back(std::move(each.record));
    return records;
}

void wait_for_ended_work(const std::string& id)
{
    for (int wait = 0; wait < 300; ++wait) {
        std::optional<StoredProject> project = find_project(id);
        if (!project || !has_ended(status_of(*project->record)) || wait_until_unused(project->folder, 100ms))
            return;
    }
}

bool is_work_interrupted(const std::string& id)
{
    auto speaks_of_work = [](const std::optional<StoredProject>& project) {
        const ProjectStatus status = project ? status_of(*project->record) : ProjectStatus();
        return is_step_running(status) || status == ProjectStatus::Processing;
    };
    std::optional<StoredProject> project = find_project(id);
    return speaks_of_work(project) && !is_in_use(project->folder) &&
           speaks_of_work(find_project(id)); // the end is stored before the folder is let go
}

Result<> change_project(const std::string& id, const std::function<void(Json& record)>& change)
{
    auto lock = lock_project(id);
    TRY(change_record(id, change));
    return {};
}

Result<> update_project_status(const std::string& id, ProjectStatus status)
{
    return change_project(id, [&](Json& record) { record["status"] = std::to_underlying(status); });
}

Result<> update_project_fields(const std::string& id, const Json& fields)
{
    Json changes = fields.is_object() ? fields : Json::object();
    changes.erase("id"); // nothing would find the project again
    auto lock = lock_project(id);
    fs::path folder = TRY(change_record(id, [&](Json& record) { record.update(changes); }));
    return mirror_into_edit_copy(id, folder, changes);
}

void store_project_fields_surely(const std::string& id, const Json& fields)
{
    auto lock = lock_project(id);
    Result<fs::path> written = change_record(id, [&](Json& record) { record.update(fields); });
    if (written)
        return;
    log_error(LOG, "[Project] {} of project {} cannot be stored yet: {}", json_text(fields), id,
              written.error());
    keep_unwritten(id, fields);
    background_tasks().spawn("unwritten", [id](std::stop_token stop) {
        while (has_unwritten(id) && wait_for(stop, 5s))
            (void)change_project(id, [](Json&) {});
    });
}
