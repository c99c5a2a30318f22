// Making, renaming and deleting projects. What takes long happens beside the projects' folders; the step that
// counts is one rename, so that a crash leaves whole projects only.
#include <algorithm>
#include <thread>

#include "account/user_data.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/path_use.h"
#include "base/random.h"
#include "base/text.h"
#include "base/time.h"
#include "projects/moved_projects.h"
#include "projects/project.h"
#include "projects/record_files.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::project";
constexpr std::size_t LONGEST_NAME = 200;        // characters
constexpr std::size_t LONGEST_FOLDER_NAME = 255; // bytes
constexpr int RENAME_ATTEMPTS = 3;
constexpr std::chrono::milliseconds RENAME_PAUSE{500};

// Anything there but this project's own folder, also remains without a readable record: a new project must
// never mix with them.
bool is_name_taken(const fs::path& folder, const std::string& id = "")
{
    std::error_code error;
    if (!path_exists(folder) || fs::is_empty(folder, error))
        return false;
    Result<SharedRecord> record = read_record(folder);
    return !record || member_or(**record, "id", "") != id;
}

std::unexpected<ErrorText> name_taken()
{
    return coded_failure("ERR_PROJECT_NAME_EXISTS", "Project name already exists");
}

std::unexpected<ErrorText> not_made(const ErrorText& reason)
{
    log_error(LOG, "[Project] Failed to create project directory: {}", reason);
    return coded_failure(reason.kind, "ERR_PROJECT_DIR_FAILED", "Failed to create project directory");
}

// The steps write and delete files of these names in the same folder; the user's video is not one of them.
std::string stored_source_name(const fs::path& source, const std::string& project_name)
{
    std::string name = replace_invalid_utf8(source.filename().string());
    for (const char* part : {"..", "\\", ":"})
        name = replace_all(name, part, "_");
    for (const std::string& written :
         {std::string("target.mp4"), std::string("cleaned.mp4"), std::string("subtitled.mp4"),
          std::string("output.mp4"), project_name + ".mp4"})
        if (ascii_lower(name) == ascii_lower(written))
            name = "source_" + name;
    std::string ending = fs::path(name).extension().string();
    return cut_file_name(fs::path(name).stem().string(), ending);
}

struct SourcePlace {
    const char* folder;
    const char* member; // of the record, that holds the file's name
};

Result<> copy_source(Json& record, const fs::path& folder, std::stop_token stop,
                     const std::function<void(int)>& progress)
{
    fs::path source = find_shown_file(member_or(record, "source_file", ""));
    if (source.empty())
        return {};
    std::error_code error;
    const fs::file_type type = fs::status(source, error).type();
    if (type == fs::file_type::none) // it may well be there: a project without its film would be of no use
        return failure("The source video cannot be read: {}", system_error(error));
    if (type != fs::file_type::regular) {
        log_warn(LOG, "[Project] Source file not found, skipped: {}", source.string());
        return {};
    }
    SourcePlace place = is_tool_project(project_type_of(record))
                            ? SourcePlace{"source", "source_filename"}
                            : SourcePlace{"video", "original_video_filename"};
    std::string name = stored_source_name(source, member_or(record, "name", ""));
    const fs::path copy = folder / place.folder / name;
    const std::uintmax_t size = fs::file_size(source, error);
    TRY(copy_file_atomic(source, copy, stop, [&](std::uint64_t copied) {
        if (progress && !error)
            progress(static_cast<int>(
                std::min<std::uintmax_t>(copied * 100 / std::max<std::uintmax_t>(size, 1), 100)));
    }));
    TRY(flush_to_disk(copy)); // before the record that names it
    record[place.member] = name;
    return {};
}

// Moves a project's folder, unless a run or a tool works in it.
Result<> move_folder(const fs::path& from, const fs::path& to)
{
    // A network drive can refuse for a moment while a player still holds a file.
    for (int attempt = 1;; ++attempt) {
        std::error_code error;
        if (!change_unless_in_use(from, [&] { fs::rename(from, to, error); }))
            return coded_failure("ERR_PIPELINE_BUSY", "{} is in use", from.string());
        if (!error)
            return {};
        log_warn(LOG, "[Project] Rename attempt {} failed: {}", attempt, error.message());
        if (attempt == RENAME_ATTEMPTS)
            return failure("{}", system_error(error));
        std::this_thread::sleep_for(RENAME_PAUSE);
    }
}

}

Result<> validate_project_name(std::string_view name)
{
    using namespace std::string_view_literals;
    auto invalid = [](const char* reason) { return coded_failure("ERR_PROJECT_NAME_INVALID", "{}", reason); };
    if (trim(name).empty())
        return invalid("Project name cannot be empty");
    if (character_count(name) > LONGEST_NAME)
        return invalid("Project name too long (max 200 characters)");
    if (name.size() > LONGEST_FOLDER_NAME)
        return invalid("Project name too long for a folder (max 255 bytes)");
    if (name.contains("..") || name.find_first_of("/\\\0"sv) != name.npos)
        return invalid("Project name contains invalid characters");
    if (name == ".")
        return invalid("Project name is reserved");
    return {};
}

Result<Json> create_project_files(const Json& data, std::stop_token stop,
                                  const std::function<void(int)>& progress)
{
    if (!data.is_object() || !data.value("name", Json()).is_string())
        return failure("Missing name field");
    std::string name = data["name"];
    TRY(validate_project_name(name));
    TRY(check_projects_folder());
    ProjectType type = project_type_of(data);
    const fs::path projects = user_project_storage_path();
    fs::path folder = projects / project_type_folder(type) / name;
    if (is_name_taken(folder))
        return name_taken();

    Result<fs::path> unfinished = unfinished_place(projects);
    if (!unfinished)
        return not_made(unfinished.error());
    StagingGuard guard(*unfinished);
    for (const char* part : {"", "source", "video", "output"})
        if (Result<> made = make_folder(*unfinished / part); !made)
            return not_made(made.error());

    Json record = data;
    TRY(copy_source(record, *unfinished, stop, progress));
    record["project_type"] = std::to_underlying(type);
    record["id"] = random_uuid();
    record["creation_time"] = record["updated_at"] = local_minute_text();
    record["status"] = std::to_underlying(ProjectStatus::Created);
    record["complete_step"] = record["progress_pct"] = 0;
    const std::string id = record["id"];
    TRY(write_record(*unfinished, std::move(record)));

    (void)make_folder(folder.parent_path()); // the move tells what is wrong
    std::error_code error;
    fs::rename(*unfinished, folder, error);
    if (error == std::errc::directory_not_empty || error == std::errc::file_exists)
        return name_taken(); // by another creation that was faster
    if (error)
        return not_made(system_error(error));
    if (projects != user_project_storage_path())
        fetch_held_back_data(); // a guest has signed in meanwhile
    std::optional<StoredProject> made = find_project(id);
    if (!made)
        return not_made("it cannot be read");
    return *made->record;
}

Result<> rename_project_files(const std::string& id, const std::string& name)
{
    TRY(validate_project_name(name));
    wait_for_ended_work(id);
    auto lock = lock_project(id);
    std::optional<StoredProject> project = find_project(id);
    if (!project)
        return project_not_found(id);
    fs::path target = project->folder.parent_path() / name;
    if (is_name_taken(target, id))
        return name_taken();
    auto not_saved = [](const ErrorText& reason) {
        log_error(LOG, "[Project] Failed to save renamed project: {}", reason);
        return coded_failure(reason.kind, "ERR_PROJECT_DIR_FAILED", "Failed to save renamed project");
    };
    if (target != project->folder) {
        if (auto noted = change_record(id, [&](Json& record) { record[RENAMED_TO] = name; }); !noted)
            return not_saved(noted.error());
        if (Result<> moved = move_folder(project->folder, target); !moved)
            return parse_error_code(moved.error())
                       ? std::move(moved)
                       : coded_failure(moved.error().kind, "ERR_PROJECT_DIR_FAILED",
                                       "Failed to rename project. Please close any open previews or audio "
                                       "playback and try again.");
    }
    const std::vector<MovedPath> moved{{project->folder, target}};
    Result<fs::path> saved = change_record(id, [&](Json& record) {
        record["name"] = name;
        record.erase(RENAMED_TO);
        follow_moved_paths(record, moved);
    });
    if (!saved) {
        // The record still names its files in their old place.
        if (Result<> back = target == project->folder ? Result<>{} : move_folder(target, project->folder);
            !back)
            log_error(LOG, "[Project] {} could not be moved back: {}", target.string(), back.error());
        return not_saved(saved.error());
    }
    lock.unlock();
    follow_moved_files_in(id, moved); // also in the editor's copy
    return {};
}

Result<> delete_project_files(const std::string& id)
{
    wait_for_ended_work(id);
    auto lock = lock_project(id);
    std::optional<StoredProject> project = find_project(id);
    if (!project)
        return project_not_found(id);
    auto failed = [&](const ErrorText& reason) {
        log_error(LOG, "[Project] Failed to delete project directory: {}", reason);
        return coded_failure(reason.kind, "ERR_PROJECT_DIR_FAILED", "Failed to delete project directory");
    };
    // <projects folder>/<type folder>/<name>
    Result<fs::path> unfinished = unfinished_place(project->folder.parent_path().parent_path());
    if (!unfinished)
        return failed(unfinished.error());
    if (Result<> moved = move_folder(project->folder, *unfinished); !moved)
        return parse_error_code(moved.error()) ? std::move(moved) : failed(moved.error());
    forget_unwritten(id);
    lock.unlock(); // the project is gone now; what does not go with it is tried again at the next start
    std::error_code error;
    if (fs::remove_all(*unfinished, error); error)
        log_warn(LOG, "[Project] Failed to remove {}: {}", unfinished->string(), error.message());
    log_info(LOG, "[Project] Deleted project: id={}, name={}", id, member_or(*project->record, "name", ""));
    return {};
}
