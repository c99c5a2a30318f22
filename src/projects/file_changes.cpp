#include "projects/file_changes.h"

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::editor";

// What is about to be written. While this file is there, the change has happened, and only has to reach the
// files that it names.
constexpr const char* JOURNAL = "unfinished_change.json";

Result<> apply(const fs::path& project_folder, const FileChanges& changes)
{
    for (const auto& [name, bytes] : changes) {
        const fs::path file = project_folder / name;
        std::error_code error;
        if (bytes)
            TRY(write_user_file(file, *bytes));
        else if (fs::remove(file, error); error)
            return failure("Failed to remove {}: {}", file.string(), system_error(error));
    }
    return {};
}

// Projects are passed on between people, so a journal may come from anywhere.
Result<FileChanges> read_changes(const fs::path& project_folder, const Json& journal)
{
    if (!journal.is_object())
        return failure("it names no files");
    FileChanges changes;
    for (const auto& [name, bytes] : journal.items()) {
        if (!is_inside(project_folder, project_folder / name))
            return failure("{} is no file of the project", name);
        changes[name] = TRY(read_json_as<std::optional<std::string>>(bytes));
    }
    return changes;
}

Result<> finish(const fs::path& project_folder, const FileChanges& changes)
{
    TRY(apply(project_folder, changes));
    std::error_code error;
    fs::remove(project_folder / JOURNAL, error);
    if (error)
        return failure("Failed to remove {}: {}", JOURNAL, system_error(error));
    return {};
}

}

Result<> change_files(const fs::path& project_folder, const FileChanges& changes)
{
    if (changes.size() < 2)
        return apply(project_folder, changes); // one file is replaced whole anyway
    Json journal = Json::object();
    for (const auto& [name, bytes] : changes)
        journal[name] = bytes ? Json(*bytes) : Json();
    TRY(write_user_file(project_folder / JOURNAL, json_text(journal)));
    return finish(project_folder, changes);
}

Result<> finish_interrupted_change(const fs::path& project_folder)
{
    const fs::path file = project_folder / JOURNAL;
    std::optional<Json> journal = TRY(read_json_or_set_aside(file));
    if (!journal)
        return {};
    Result<FileChanges> changes = read_changes(project_folder, *journal);
    if (!changes) {
        log_warn(LOG, "[Editor] {} is set aside: {}", file.string(), changes.error());
        TRY(set_aside(file));
        return {};
    }
    log_info(LOG, "[Editor] Finishing an interrupted change of {} files", changes->size());
    return finish(project_folder, *changes);
}
