#include "projects/record_files.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <unordered_map>

#include "base/error_text.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "base/time.h"
#include "projects/file_identity.h"
#include "projects/project.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::project_meta";
constexpr const char* UNFINISHED = ".unfinished";
constexpr std::array PROGRESS_MEMBERS{"progress_pct", "status", "complete_step", "updated_at"};
constexpr std::array READ_ONLY_MEMBERS{"project_dir", "video_dir", "source_path"};

struct KnownFile {
    FileIdentity identity; // of none when the file could not be read: the next reader tries again
    SharedRecord record;   // the last good one, also when the file is damaged by now
    ErrorText trouble;     // empty: none
};

struct Memory {
    std::unordered_map<std::string, KnownFile> files;  // by the project's folder
    std::unordered_map<std::string, fs::path> folders; // by the project's id
    std::unordered_map<std::string, Json> unwritten;   // by the project's id: see keep_unwritten()
};
Guarded<Memory> memory;
std::atomic<ProgressReader> progress_reader = nullptr;

Json with_derived_members(Json record, const fs::path& folder)
{
    if (ProgressReader read_progress = progress_reader)
        read_progress(record);
    if (record.value("name", Json()).is_string())
        record["project_dir"] = replace_invalid_utf8(folder.string());
    return record;
}

Change change_between(Json before, Json after)
{
    for (const char* member : PROGRESS_MEMBERS) {
        before.erase(member);
        after.erase(member);
    }
    return before == after ? Change::Progress : Change::All;
}

bool has_id(const SharedRecord& record, const std::string& id)
{
    return member_or(*record, "id", "") == id;
}

// The current user's projects, those of a program without users, and those of the other users.
std::vector<fs::path> all_projects_folders()
{
    std::vector<fs::path> folders{user_project_storage_path(), app_data_dir() / "projects"};
    for (const fs::path& user : folder_entries(app_data_dir() / "users"))
        folders.push_back(user / "projects");
    return folders;
}

std::vector<fs::path> all_type_folders()
{
    std::vector<fs::path> folders;
    for (const fs::path& projects : all_projects_folders()) {
        for (ProjectType type : PROJECT_TYPES)
            folders.push_back(projects / project_type_folder(type));
        folders.push_back(projects / project_type_folder(ProjectType{}));
    }
    return folders;
}

std::optional<StoredProject> search_project(const std::string& id)
{
    for (const fs::path& type : all_type_folders())
        for (const fs::path& folder : folder_entries(type))
            if (Result<SharedRecord> record = read_record(folder); record && has_id(*record, id))
                return StoredProject{folder, *record};
    return {};
}

std::optional<fs::path> known_folder(const std::string& id)
{
    return memory.read([&](const Memory& known) -> std::optional<fs::path> {
        auto found = known.folders.find(id);
        return found == known.folders.end() ? std::nullopt : std::optional(found->second);
    });
}

// The last good record of a project whose file was damaged since; the damaged file is set aside.
std::optional<StoredProject> rescue_project(const std::string& id)
{
    std::optional<fs::path> folder = known_folder(id);
    if (!folder || !identity_of(*folder / "project.json"))
        return {};
    if (Result<SharedRecord> read = read_record(*folder); read || read.error().kind == ErrorKind::Unreadable)
        return {};
    SharedRecord record =
        memory.read([&](const Memory& known) { return known.files.at(folder->native()).record; });
    if (!record || !has_id(record, id) || !set_aside(*folder / "project.json"))
        return {};
    log_error(LOG,
              "[ProjectMeta] project.json of {} is damaged; it is kept aside and written anew from memory",
              folder->filename().string());
    return StoredProject{*folder, record};
}

}

void set_progress_reader(ProgressReader reader)
{
    progress_reader = reader;
}

Result<Json> read_record_file(const fs::path& file)
{
    Json record = TRY(read_json_file(file));
    if (!record.is_object())
        return failure("not an object");
    return record;
}

Result<SharedRecord> read_record(const fs::path& folder)
{
    fs::path file = folder / "project.json";
    std::optional<FileIdentity> identity = identity_of(file);
    if (!identity)
        return failure("No project in {}", folder.string());

    auto answer = [&](const Memory& all, const KnownFile& known) -> Result<SharedRecord> {
        if (!known.trouble.empty())
            return std::unexpected(known.trouble);
        auto unwritten = all.unwritten.find(member_or(*known.record, "id", ""));
        if (unwritten == all.unwritten.end())
            return known.record;
        Json record = *known.record;
        record.update(unwritten->second);
        return std::make_shared<Json>(with_derived_members(std::move(record), folder));
    };
    auto remembered = memory.read([&](const Memory& known) -> std::optional<Result<SharedRecord>> {
        auto found = known.files.find(folder.native());
        if (found == known.files.end() || found->second.identity != *identity)
            return {};
        return answer(known, found->second);
    });
    if (remembered)
        return *std::move(remembered);

    Result<Json> record = read_record_file(file);
    const ErrorText trouble = record ? ErrorText() : record.error();
    return memory.with([&](Memory& known) {
        KnownFile& entry = known.files[folder.native()];
        if (!record && entry.trouble != trouble)
            log_warn(LOG, "[ProjectMeta] Failed to read project.json for {}: {}", folder.filename().string(),
                     trouble);
        entry.identity = trouble.kind == ErrorKind::Unreadable ? FileIdentity() : *identity;
        entry.trouble = trouble;
        if (record) {
            known.folders[member_or(*record, "id", "")] = folder;
            entry.record = std::make_shared<Json>(with_derived_members(*std::move(record), folder));
        }
        return answer(known, entry);
    });
}

Result<> write_record(const fs::path& folder, Json record, Change change)
{
    for (const char* member : READ_ONLY_MEMBERS)
        record.erase(member);
    StagingGuard staged(staging_path_beside(folder / "project.json", "tmp"));
    // Others may read a project, but not the address of a download, which may hold a password.
    const auto mode = record.contains("video_url") ? std::optional<mode_t>(0600) : std::nullopt;
    Result<> written = write_file(staged.path(), pretty_json_text(record), mode);
    if (written && change == Change::All)
        written = flush_to_disk(staged.path());
    if (!written)
        return failure("Failed to write temp file: {}", written.error());
    if (Result<> renamed = rename_into_place(staged.path(), folder / "project.json"); !renamed)
        return failure("Failed to replace project file: {}", renamed.error());
    return {};
}

std::optional<StoredProject> find_project(const std::string& id)
{
    if (id.empty())
        return {};
    if (std::optional<fs::path> folder = known_folder(id))
        if (Result<SharedRecord> record = read_record(*folder); record && has_id(*record, id))
            return StoredProject{*folder, *record};
    std::optional<StoredProject> found = search_project(id);
    if (found)
        memory.with([&](Memory& known) { known.folders[id] = found->folder; });
    return found;
}

bool had_projects(const fs::path& folder)
{
    return memory.read([&](const Memory& known) {
        return std::ranges::any_of(known.folders,
                                   [&](const auto& each) { return begins_with_folder(each.second, folder); });
    });
}

Result<> check_project_in_reach(const std::string& id)
{
    TRY(check_projects_folder());
    std::optional<fs::path> folder = known_folder(id);
    if (!folder || !identity_of(*folder / "project.json"))
        return {};
    Result<SharedRecord> record = read_record(*folder);
    if (record ? has_id(*record, id) : record.error().kind == ErrorKind::Unreadable)
        return coded_failure(ErrorKind::Unreadable, "ERR_INTERNAL", "The record in {} could not be read",
                             folder->string());
    return {};
}

std::unexpected<ErrorText> project_not_found(const std::string& id)
{
    if (Result<> in_reach = check_project_in_reach(id); !in_reach)
        return std::unexpected(in_reach.error());
    return coded_failure("ERR_PROJECT_NOT_FOUND", "Project not found");
}

std::unique_lock<std::mutex> lock_project(const std::string& id)
{
    static Guarded<std::unordered_map<std::string, std::unique_ptr<std::mutex>>> locks;
    std::mutex& lock = locks.with([&](auto& all) -> std::mutex& {
        auto& slot = all[id];
        if (!slot)
            slot = std::make_unique<std::mutex>();
        return *slot;
    });
    return std::unique_lock(lock);
}

Result<fs::path> change_record(const std::string& id, const std::function<void(Json& record)>& change)
{
    std::optional<StoredProject> project = find_project(id);
    if (!project)
        project = rescue_project(id);
    if (!project) {
        TRY(check_project_in_reach(id));
        return failure("Project not found");
    }
    Json record = *project->record;
    change(record);
    if (!record.value("name", Json()).is_string())
        return failure("Project missing name field");
    record["updated_at"] = local_minute_text();
    Change kind = change_between(*project->record, record);
    TRY(write_record(project->folder, std::move(record), kind));
    forget_unwritten(id);
    return project->folder;
}

void keep_unwritten(const std::string& id, const Json& fields)
{
    memory.with([&](Memory& known) { known.unwritten[id].update(fields); });
}

void forget_unwritten(const std::string& id)
{
    memory.with([&](Memory& known) { known.unwritten.erase(id); });
}

bool has_unwritten(const std::string& id)
{
    return memory.read([&](const Memory& known) { return known.unwritten.contains(id); });
}

Result<fs::path> unfinished_place(const fs::path& projects_folder)
{
    TRY(make_folder(projects_folder / UNFINISHED));
    return projects_folder / UNFINISHED / random_uuid();
}

std::vector<fs::path> unfinished_folders(const fs::path& projects_folder)
{
    return folder_entries(projects_folder / UNFINISHED);
}
