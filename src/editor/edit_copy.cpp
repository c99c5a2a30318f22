#include "editor/edit_copy.h"

#include <algorithm>
#include <functional>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "editor/log.h"
#include "editor/open_for_change.h"
#include "pipeline/given_voices.h"
#include "projects/file_changes.h"
#include "projects/project.h"
#include "projects/project_facts.h"

namespace {

constexpr const char* FAILED = "ERR_PROJECT_NOT_FOUND";
constexpr const char* JOURNAL = "_edited_fields";

void mark_edited_field(Json& record, const std::string& path)
{
    Json& journal = record[JOURNAL];
    if (!journal.is_array())
        journal = Json::array();
    if (std::ranges::find(journal, Json(path)) == journal.end())
        journal.push_back(path);
}

Result<Json> read_object(const fs::path& file)
{
    Result<std::string> text = read_file(file);
    if (!text) {
        log_error(EDITOR_LOG, "[Editor] Failed to read {}: {}", file.filename().string(), text.error());
        return coded_failure(FAILED, "Failed to read project data");
    }
    Result<Json> json = parse_json(*text);
    if (json && json->is_object())
        return json;
    log_error(EDITOR_LOG, "[Editor] Failed to parse {}: {}", file.filename().string(),
              json ? "it is no object" : json.error());
    return coded_failure(FAILED, "Failed to parse project data");
}

Json new_copy(const EditedProject& project)
{
    Json copy = *project.record;
    copy[JOURNAL] = Json::array();
    return copy;
}

Result<> change_copy(const std::string& id, const std::function<void(Json& record)>& change)
{
    EditedProject project = TRY(open_for_change(id));
    const fs::path file = project.folder / "project_edit.json";
    Json copy = is_missing(file) ? new_copy(project) : TRY(read_object(file));
    const Json before = copy;
    change(copy);
    if (!has_same_voice(before, copy))
        remove_cached_clips(project.folder, id, "voice");
    if (Result<> written = write_user_file(file, pretty_json_text(copy)); !written) {
        log_error(EDITOR_LOG, "[Editor] Failed to write project_edit.json: {}", written.error());
        return coded_failure(written.error().kind, FAILED, "Failed to save project data");
    }
    return {};
}

std::string head_of(const std::string& path)
{
    return path.substr(0, path.find('.'));
}

Json changed_settings(const Json& record, const Json& copy)
{
    const std::vector<std::string> journal = edited_fields_of(copy);
    Json changed = Json::object();
    for (const auto& [key, value] : copy.items()) {
        bool listed = std::ranges::find(journal, key, head_of) != journal.end();
        if (listed && json_values_differ(json_get_dotted(record, key), &value))
            changed[key] = value;
    }
    return changed;
}

void assign_voice(Json& record, const std::string& speaker, const std::string& role)
{
    Json& voices = record["speaker_voice_map"];
    if (!voices.is_object())
        voices = Json::object();
    voices[speaker] = {{"ref_audio", nullptr}, {"role", role}};
}

// Adds the way back to what the file was before the first edit.
Result<> restore(FileChanges& changes, const fs::path& project_folder, const fs::path& file)
{
    const fs::path snapshot = pre_edit_path(file);
    if (is_missing(snapshot))
        return {};
    changes[file.lexically_relative(project_folder)] = TRY(read_file(snapshot));
    changes[snapshot.lexically_relative(project_folder)] = std::nullopt;
    return {};
}

}

Result<EditCopy> init_edit(const std::string& id)
{
    EditedProject project = TRY(open_for_change(id));
    const fs::path file = project.folder / "project_edit.json";
    // No run could begin with a damaged one.
    Result<std::optional<Json>> copy = read_json_or_set_aside(file);
    if (copy && *copy)
        return EditCopy{true, changed_settings(*project.record, **copy)};
    Result<> made = copy ? write_user_file(file, pretty_json_text(new_copy(project)))
                         : std::unexpected(std::move(copy).error());
    if (!made) {
        log_error(EDITOR_LOG, "[Editor] Failed to create edit copy: {}", made.error());
        return coded_failure(made.error().kind, FAILED, "Failed to prepare editor data");
    }
    log_info(EDITOR_LOG, "[Editor] Created project_edit.json for project {}", id);
    return EditCopy{false, Json::object()};
}

Result<> update_edited_settings(const std::string& id, const Json& settings)
{
    TRY(change_copy(id, [&](Json& record) {
        for (std::string_view path : EDITED_SETTINGS)
            if (const Json* value = json_get_dotted(settings, path);
                value && json_set_dotted(record, path, *value))
                mark_edited_field(record, std::string(path));
    }));
    log_info(EDITOR_LOG, "[Editor] Updated settings (edit copy) for project {}: {}", id, json_text(settings));
    return {};
}

Result<> set_edited_font(const std::string& id, const std::string& font_family)
{
    return update_edited_settings(id, {{"subtitle_style", {{"target_font_family", font_family}}}});
}

Result<std::vector<std::string>> get_changed_keys(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    std::vector<std::string> keys;
    if (!is_missing(project.folder / "project_edit.json")) {
        const Json copy = TRY(read_object(project.folder / "project_edit.json"));
        for (const std::string& path : edited_fields_of(copy))
            if (json_values_differ(json_get_dotted(*project.record, path), json_get_dotted(copy, path)))
                keys.push_back(path);
    }
    return keys;
}

Result<> set_speaker_voice(const std::string& id, const std::string& speaker, const std::string& role)
{
    if (is_missing(TRY(open_for_change(id)).folder / "project_edit.json"))
        return change_project(id, [&](Json& record) { assign_voice(record, speaker, role); });
    return change_copy(id, [&](Json& record) {
        assign_voice(record, speaker, role);
        mark_edited_field(record, "speaker_voice_map");
    });
}

Result<DiscardedEdits> discard_edits(const std::string& id)
{
    EditedProject project = TRY(open_for_change(id));
    FileChanges changes;
    for (const char* name : {"project_edit.json", "srt/target_edit.srt"})
        if (!is_missing(project.folder / name))
            changes[name] = std::nullopt;
    for (const fs::path& file : files_edited_in_place(project.folder))
        TRY(restore(changes, project.folder, file));
    auto discards = [&](const fs::path& file) {
        return changes.contains(file.lexically_relative(project.folder));
    };
    const fs::path srt = srt_dir(project.folder);
    const EditFlags edits{.settings = discards(project.folder / "project_edit.json"),
                          .srt = discards(srt / "target_edit.srt"),
                          .source = discards(original_srt_path(srt)),
                          .speakers = discards(srt / "speakers.json"),
                          .emotions = discards(srt / "emotions.json")};
    const int clips = remove_cached_clips(project.folder, id, "discard_edits");
    if (Result<> changed = change_files(project.folder, changes); !changed) {
        log_error(EDITOR_LOG, "[Editor] Failed to discard edits: {}", changed.error());
        return failure("Failed to discard changes: {}", changed.error());
    }
    log_info(EDITOR_LOG,
             "[Editor] Discarded edits for project {}: settings={}, srt={}, source={}, speakers={}, "
             "emotions={}, clips={}",
             id, edits.settings, edits.srt, edits.source, edits.speakers, edits.emotions, clips);
    return DiscardedEdits{edits, clips};
}
