// The editor's pending changes, which a run commits before it starts:
//   project_edit.json     a copy of the record; "_edited_fields" lists the dotted paths that were changed
//   srt/target_edit.srt   the edited subtitles, beside the committed target.srt
//   <file>.pre_edit       the state before the first change of a file that the editor changes in place
// srt/target_machine_wording.json tells the user's wording from the machine's, before and after.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace fs = std::filesystem;

// Takes the changed settings over into project.json and removes the copy. Nothing pending is a success too.
Result<> apply_edit_settings(const std::string& id);
// Makes the edited subtitles the project's own and forgets the snapshots and cached clips; how many clips
// there were.
Result<int> apply_edit_srt(const std::string& id);

inline constexpr const char* MACHINE_WORDING = "srt/target_machine_wording.json";
// Whether that is there and still true: a translation of the whole film that came later takes its place.
bool has_machine_wording(const fs::path& project_folder);

// What was changed and not yet committed.
struct EditFlags {
    bool settings = false, srt = false, source = false, speakers = false, emotions = false;

    bool operator==(const EditFlags&) const = default;
};
Result<EditFlags> read_edit_flags(const std::string& id);

// A project whose files nobody else changes while this lives. A change that was interrupted is finished
// first. Whoever changes project.json itself calls change_project() without holding one.
struct EditedProject {
    std::unique_lock<std::mutex> lock;
    fs::path folder;
    std::shared_ptr<const Json> record;
};
// "[ERR_PROJECT_NOT_FOUND] Project not found <id>" when there is none.
Result<EditedProject> open_edited_project(const std::string& id);

// The record as it will be once the pending settings are committed. Damaged ones are left out.
Result<Json> record_with_edits(const EditedProject& project);

// The dotted paths of what an edit copy changes; all else in it may be out of date.
std::vector<std::string> edited_fields_of(const Json& copy);
const Json* json_get_dotted(const Json& value, std::string_view path); // null when a part is missing
// Missing members and null on the way become objects. False when something else stands there.
bool json_set_dotted(Json& record, std::string_view path, const Json& value);
// Nothing (null) differs from everything but itself, and the integer 1 from 1.0.
bool json_values_differ(const Json* one, const Json* other);

// srt/original_corrected.srt when there is one, else srt/original.srt.
fs::path original_srt_path(const fs::path& srt_folder);
fs::path pre_edit_path(const fs::path& file);
// As the editor has left the project, or as it was before its uncommitted changes: what a dub was made from.
enum class EditState { Edited, Committed };
fs::path file_in_state(const fs::path& file, EditState state);
// The files that the editor changes in place, each with such a snapshot.
std::vector<fs::path> files_edited_in_place(const fs::path& project_folder);
// Before each such change; only the first makes the snapshot. `seed` is what a missing file counts as;
// without it, a missing file gets none. Fails never: the user's change is worth more than the way back.
void snapshot_pre_edit_file(const fs::path& file, std::optional<std::string_view> seed = {});

// Deletes the sound clips cut or synthesised for single lines; how many there were.
int remove_cached_clips(const fs::path& project_folder, const std::string& id, std::string_view reason);
