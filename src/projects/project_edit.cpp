#include "projects/project_edit.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "projects/file_changes.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "projects/record_files.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::editor";
constexpr const char* JOURNAL = "_edited_fields";

// What a run, a rename or the store writes.
constexpr const char* NOT_EDITABLE[] = {"id",          "name",         "project_type",  "type",
                                        "status",      "updated_at",   "complete_step", "creation_time",
                                        "failed_step", "progress_pct", "error_message"};

void take_over(Json& record, const Json& edited)
{
    for (const std::string& path : edited_fields_of(edited))
        if (const Json* value = json_get_dotted(edited, path);
            value && !json_set_dotted(record, path, *value))
            log_warn(LOG, "[Editor] Journal path {} does not fit project.json, skipped", path);
    record.erase(JOURNAL);
}

// Nothing when there is no such file. One that cannot be read just now must not pass for that: its changes
// would stay out of the film.
Result<std::optional<std::string>> read_if_there(const fs::path& file)
{
    if (is_missing(file))
        return std::nullopt;
    return TRY(read_file(file));
}

bool are_other_values(const std::string& now, const std::string& before)
{
    Result<Json> value = parse_json(now), old = parse_json(before);
    return value && old && json_values_differ(&*value, &*old);
}

using Differ = bool (*)(const std::string& now, const std::string& before);

Result<bool> differs_from_snapshot(const fs::path& file, Differ differ)
{
    const std::optional<std::string> before = TRY(read_if_there(pre_edit_path(file)));
    const std::optional<std::string> now = TRY(read_if_there(file));
    return now && before && differ(*now, *before);
}

Result<bool> has_settings_edit(const EditedProject& project)
{
    const Json record = TRY(record_with_edits(project));
    return json_values_differ(&record, &*project.record);
}

Result<bool> has_srt_edit(const fs::path& folder)
{
    fs::path committed = folder / "srt/target.srt";
    if (is_missing(committed)) // a remix says what it heard
        committed = file_in_state(folder / "srt/original.srt", EditState::Committed);
    const std::optional<std::string> edited = TRY(read_if_there(folder / "srt/target_edit.srt"));
    const std::optional<std::string> before = TRY(read_if_there(committed));
    return edited && *edited != before.value_or("");
}

// Projects are passed on between people. What the program writes and deletes in a folder would go where a
// link in its place leads.
Result<> check_links(const fs::path& project_folder)
{
    std::error_code error;
    for (fs::recursive_directory_iterator at(project_folder, error); !error && at != end(at);
         at.increment(error)) {
        std::error_code ignored;
        if (at->is_symlink(ignored) && at->is_directory(ignored) && !is_inside(project_folder, at->path()))
            return coded_failure("ERR_PROJECT_LINK", "{}", at->path().string());
    }
    return {};
}

}

Result<EditedProject> open_edited_project(const std::string& id)
{
    auto lock = lock_project(id);
    std::optional<StoredProject> project = find_project(id);
    if (!project && change_record(id, [](Json&) {})) // it was damaged, and is written anew from memory
        project = find_project(id);
    if (!project) {
        TRY(check_project_in_reach(id));
        return coded_failure("ERR_PROJECT_NOT_FOUND", "Project not found {}", id);
    }
    TRY(check_links(project->folder));
    TRY(finish_interrupted_change(project->folder));
    return EditedProject{std::move(lock), std::move(project->folder), std::move(project->record)};
}

Result<Json> record_with_edits(const EditedProject& project)
{
    Json record = *project.record;
    Result<Json> edited = read_record_file(project.folder / "project_edit.json");
    if (edited)
        take_over(record, *edited);
    else if (edited.error().kind == ErrorKind::Unreadable)
        return failure("project_edit.json cannot be read: {}", edited.error());
    return record;
}

Result<> apply_edit_settings(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    fs::path file = project.folder / "project_edit.json";
    std::error_code error;
    if (is_missing(file))
        return {};

    Result<Json> edited = read_record_file(file);
    Result<fs::path> saved = edited ? change_record(id, [&](Json& record) { take_over(record, *edited); })
                                    : failure("project_edit.json cannot be read: {}", edited.error());
    if (!saved) {
        log_error(LOG, "[Editor] Failed to apply settings: {}", saved.error());
        return coded_failure(saved.error().kind, "ERR_PROJECT_NOT_FOUND", "Failed to apply settings");
    }
    fs::remove(file, error);
    log_info(LOG, "[Editor] Applied settings for project {} ({} journaled paths)", id,
             edited_fields_of(*edited).size());
    return {};
}

Result<int> apply_edit_srt(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    const fs::path& folder = project.folder;
    const fs::path edited = folder / "srt/target_edit.srt";
    auto failed = [](const ErrorText& reason) {
        log_error(LOG, "[Editor] Failed to apply subtitles: {}", reason);
        return coded_failure(reason.kind, "ERR_PROJECT_NOT_FOUND", "Failed to apply subtitles");
    };
    FileChanges changes;
    for (const fs::path& file : files_edited_in_place(folder))
        if (!is_missing(pre_edit_path(file)))
            changes[pre_edit_path(file).lexically_relative(folder)] = std::nullopt;
    if (!is_missing(edited)) {
        Result<std::string> text = read_file(edited);
        if (!text)
            return failed(text.error());
        changes["srt/target.srt"] = *std::move(text);
        if (has_machine_wording(folder)) // written anew behind target.srt, it stays true
            changes[MACHINE_WORDING] = TRY(read_file(folder / MACHINE_WORDING));
        changes["srt/target_edit.srt"] = std::nullopt;
    }
    int clips = remove_cached_clips(folder, id, "apply_srt");
    if (Result<> changed = change_files(folder, changes); !changed)
        return failed(changed.error());
    if (!changes.empty())
        log_info(LOG, "[Editor] Applied subtitles for project {} ({} files)", id, changes.size());
    return clips;
}

bool has_machine_wording(const fs::path& folder)
{
    auto wording = file_stamp(folder / MACHINE_WORDING);
    auto committed = file_stamp(resolve_with_legacy_path(folder, srt_dir, "target.srt"));
    if (!wording) // forgotten, the user's own lines would pass for the machine's
        return !is_missing(folder / MACHINE_WORDING);
    return !committed || wording->modified_ns >= committed->modified_ns;
}

Result<EditFlags> read_edit_flags(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    const fs::path srt = project.folder / "srt";
    EditFlags flags;
    flags.settings = TRY(has_settings_edit(project));
    flags.srt = TRY(has_srt_edit(project.folder));
    flags.source = TRY(
        differs_from_snapshot(original_srt_path(srt), [](const std::string& now, const std::string& before) {
            return now != before;
        }));
    flags.speakers = TRY(differs_from_snapshot(srt / "speakers.json", are_other_values));
    flags.emotions = TRY(differs_from_snapshot(srt / "emotions.json", are_other_values));
    return flags;
}

std::vector<std::string> edited_fields_of(const Json& copy)
{
    std::vector<std::string> paths;
    if (const Json* journal = json_get_dotted(copy, JOURNAL)) {
        if (journal->is_array())
            for (const Json& path : *journal)
                if (path.is_string())
                    paths.push_back(path);
    } else if (copy.is_object()) { // written by an older version, which kept no list
        for (const auto& [member, value] : copy.items())
            if (std::ranges::find(NOT_EDITABLE, member) == std::end(NOT_EDITABLE))
                paths.push_back(member);
    }
    return paths;
}

const Json* json_get_dotted(const Json& value, std::string_view path)
{
    const Json* at = &value;
    for (std::string_view part : split(path, '.')) {
        if (!at->is_object())
            return nullptr;
        auto found = at->find(part);
        if (found == at->end())
            return nullptr;
        at = &*found;
    }
    return at;
}

bool json_set_dotted(Json& record, std::string_view path, const Json& value)
{
    Json* at = &record;
    for (std::string_view part : split(path, '.')) {
        if (at->is_null())
            *at = Json::object();
        if (!at->is_object())
            return false;
        at = &(*at)[std::string(part)];
    }
    *at = value;
    return true;
}

bool json_values_differ(const Json* one, const Json* other)
{
    if (!one || !other)
        return one != other;
    return json_text(*one) != json_text(*other); // members are sorted; 1 and 1.0 read differently
}

fs::path original_srt_path(const fs::path& srt_folder)
{
    fs::path corrected = srt_folder / "original_corrected.srt";
    return is_missing(corrected) ? srt_folder / "original.srt" : corrected;
}

fs::path pre_edit_path(const fs::path& file)
{
    return file.string() + ".pre_edit";
}

fs::path file_in_state(const fs::path& file, EditState state)
{
    fs::path snapshot = pre_edit_path(file);
    return state == EditState::Committed && !is_missing(snapshot) ? snapshot : file;
}

std::vector<fs::path> files_edited_in_place(const fs::path& folder)
{
    fs::path srt = folder / "srt";
    return {original_srt_path(srt), srt / "speakers.json", srt / "emotions.json",
            srt / "gender_split_map.json", folder / "voice/clips/clips_metadata.json"};
}

void snapshot_pre_edit_file(const fs::path& file, std::optional<std::string_view> seed)
{
    fs::path snapshot = pre_edit_path(file);
    if (!is_missing(snapshot) || (is_missing(file) && !seed))
        return;
    auto make = [&] {
        return is_missing(file) ? write_file_atomic(snapshot, *seed) : copy_file_atomic(file, snapshot);
    };
    Result<> made = make();
    if (!made) // the next change would take this one for the state before
        made = make();
    if (made)
        log_info(LOG, "[Editor] Snapshotted pre-edit file to {}", snapshot.string());
    else
        log_error(LOG,
                  "[Editor] Failed to snapshot {}: {} — 丢弃更改 for this file cannot restore the pre-edit "
                  "bytes",
                  file.string(), made.error());
}

int remove_cached_clips(const fs::path& project_folder, const std::string& id, std::string_view reason)
{
    int count = 0;
    for (const char* clips : {"voice/clips", "voice/clips_original"})
        for (const fs::path& clip : folder_entries(project_folder / clips)) {
            if (!clip.filename().string().starts_with("clip_") ||
                ascii_lower(clip.extension().string()) != ".wav")
                continue;
            std::error_code error;
            if (fs::remove(clip, error))
                ++count;
            else
                log_warn(LOG, "[Editor] Failed to delete clip {}: {}", clip.string(), error.message());
        }
    if (count > 0)
        log_info(LOG, "[Editor] Deleted {} clips ({}): project={}", count, reason, id);
    return count;
}
