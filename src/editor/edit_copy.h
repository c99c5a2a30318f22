// The settings that the editor changes: kept in project_edit.json beside the record, with the list of what
// was changed, until a run takes them over (projects/project_edit.h).
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "projects/project_edit.h"

// What the editor may change, as dotted paths in the record.
// clang-format off
inline constexpr std::string_view EDITED_SETTINGS[] = {
    "subtitle_lang", "subtitle_mode", "subtitle_order", "subtitle_position_mode", "enable_srt_correction",
    "subtitle_style.target_font_family", "subtitle_style.source_font_family", "subtitle_style.font_family",
    "subtitle_style.font_size", "subtitle_style.bg_color", "subtitle_style.back_color",
    "subtitle_style.primary_color", "subtitle_style.outline_color", "subtitle_style.outline_width",
    "subtitle_style.shadow_width", "subtitle_style.alignment", "subtitle_style.margin_v",
    "translation_settings.style", "translation_settings.domain", "translation_settings.custom_instructions",
    "enable_tts", "tts_model", "voice_clone_mode", "target_role", "bytedance_speaker", "custom_ref_audio_path",
    "enable_multi_speaker", "speaker_count", "volume_adjustment", "loudness_normalize", "preserve_source_mix",
};
// clang-format on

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
