// The settings that the editor changes: kept in project_edit.json beside the record, with the list of what
// was changed, until a run takes them over (projects/project_edit.h).
#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "projects/project_edit.h"

struct EditCopy {
    bool existed = false;
    Json settings; // those that differ from the record's
};
// Makes the copy when there is none.
Result<EditCopy> init_edit(const std::string& project_id);
// Takes over the settings that the editor knows, and leaves the others.
Result<> update_edited_settings(const std::string& project_id, const Json& settings);
Result<> set_edited_font(const std::string& project_id, const std::string& font_family);
// The dotted paths of the settings that differ.
Result<std::vector<std::string>> get_changed_keys(const std::string& project_id);

// Into the edit copy when there is one, else into the record.
Result<> set_speaker_voice(const std::string& project_id, const std::string& speaker,
                           const std::string& role);

struct DiscardedEdits {
    EditFlags edits;
    int clips = 0; // how many sounds of single lines
};
// Throws all pending changes away, those of the subtitles too.
Result<DiscardedEdits> discard_edits(const std::string& project_id);
