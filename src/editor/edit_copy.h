// The settings that the editor changes: kept in project_edit.json beside the record, with the list of what
// was changed, until a run takes them over (projects/project_edit.h).
#pragma once

#include <string>

#include "base/json.h"
#include "base/result.h"

// Makes the copy when there is none. Answers whether there was one, and the settings that differ.
Result<JsonRecord> init_edit(const std::string& project_id);
// Takes over the settings that the editor knows, and leaves the others.
Result<JsonRecord> update_edited_settings(const std::string& project_id, const Json& settings);
Result<JsonRecord> set_edited_font(const std::string& project_id, const std::string& font_family);
Result<JsonRecord> get_changed_keys(const std::string& project_id);

// Into the edit copy when there is one, else into the record.
Result<> set_speaker_voice(const std::string& project_id, const std::string& speaker,
                           const std::string& role);

// Throws all pending changes away, those of the subtitles too.
Result<JsonRecord> discard_edits(const std::string& project_id);
