#include "commands/answers.h"
#include "commands/tables.h"
#include "editor/clips.h"
#include "editor/edit_copy.h"
#include "editor/retranslate.h"
#include "editor/speaker_check.h"
#include "editor/subtitle_lines.h"
#include "projects/project_edit.h"
#include "shell/file_dialogs.h"
#include "shell/window_shell.h"

namespace {

Result<JsonRecord> import_srt(const CallContext& call, const std::string& project_id)
{
    const std::vector<std::string> chosen =
        pick_paths(call.shell, {.kind = FileDialog::OpenFile, .filters = {{"Subtitle Files", {"srt"}}}});
    if (chosen.empty())
        return JsonRecord{{"cancelled", true}};
    TRY(import_subtitles(project_id, chosen.front()));
    return JsonRecord{{"cancelled", false}, {"imported", true}};
}

Result<JsonRecord> apply_srt(const std::string& project_id)
{
    int clips = TRY(apply_edit_srt(project_id));
    return JsonRecord{{"success", true}, {"clips_removed", clips}};
}

Result<JsonRecord> has_edits(const std::string& project_id)
{
    EditFlags flags = TRY(read_edit_flags(project_id));
    return JsonRecord{{"has_settings_edit", flags.settings},
                      {"has_srt_edit", flags.srt},
                      {"has_source_edit", flags.source},
                      {"has_speaker_edit", flags.speakers},
                      {"has_emotion_edit", flags.emotions}};
}

// The page may load the clip.
template <auto find>
Result<JsonRecord> find_clip(const CallContext& call, const std::string& project_id, std::int32_t index)
{
    JsonRecord clip = TRY(find(project_id, index, call.stop));
    if (clip["exists"] == true)
        call.shell.allow_file(clip["path"].get<std::string>());
    return clip;
}

Result<JsonRecord> retranslate(const CallContext& call, const std::string& project_id,
                               std::vector<std::string> texts, std::vector<std::string> current,
                               std::vector<std::uint64_t> structural, bool include_edited)
{
    return retranslate_all(
        project_id, {std::move(texts), std::move(current), std::move(structural), include_edited}, call.stop);
}

}

// Each change must find the one before it done: two quick saves, a discard after a save.
std::vector<Command> editor_commands()
{
    return {
        command("editor_load_srt", Runs::InOrder, {"projectId", "srtType"}, load_subtitles),
        command("editor_save_srt", Runs::InOrder, {"projectId", "srtType", "entries"}, save_subtitles),
        command("editor_import_srt", Runs::Task, {"projectId"}, import_srt),
        command("editor_init_edit", Runs::InOrder, {"projectId"}, init_edit),
        command("editor_get_changed_keys", Runs::InOrder, {"projectId"}, get_changed_keys),
        command("editor_update_settings", Runs::InOrder, {"projectId", "settings"}, update_edited_settings),
        command("editor_set_font", Runs::InOrder, {"projectId", "fontFamily"}, set_edited_font),
        command("editor_apply_settings", Runs::InOrder, {"projectId"}, succeeds(apply_edit_settings)),
        command("editor_apply_srt", Runs::InOrder, {"projectId"}, apply_srt),
        command("editor_discard_edits", Runs::InOrder, {"projectId"}, discard_edits),
        command("editor_has_edits", Runs::InOrder, {"projectId"}, has_edits),
        command("editor_load_emotions", Runs::InOrder, {"projectId"}, load_emotions),
        command("editor_save_emotions", Runs::InOrder, {"projectId", "emotions"}, save_emotions),
        command("editor_get_clips_metadata", Runs::InOrder, {"projectId"}, get_clips_metadata),
        command("set_segment_speaker", Runs::InOrder, {"projectId", "segmentIndex", "speaker"},
                set_segment_speaker),
        command("set_speaker_voice_command", Runs::InOrder, {"projectId", "speaker", "role"},
                set_speaker_voice),
        command("check_clone_references", Runs::InOrder, {"projectId"}, check_clone_references),
        command("editor_get_clip_audio", Runs::Task, {"projectId", "index"}, find_clip<get_dubbed_clip>),
        command("editor_get_original_clip_audio", Runs::Task, {"projectId", "index"},
                find_clip<get_original_clip>),
        command("editor_generate_clip", Runs::Task, {"projectId", "index"},
                [](const CallContext& call, const std::string& id, std::int32_t index) {
                    return speak_line(id, index, call.stop);
                }),
        command("editor_preload_tts", Runs::Task, {"projectId"},
                [](const CallContext& call, const std::string& id) { return preload_speech(id, call.stop); }),
        command("editor_release_tts", Runs::Task, {}, release_speech),
        command("editor_retranslate_all", Runs::Task,
                {"projectId", "texts", "current", "structural", "includeEdited"}, retranslate),
    };
}
