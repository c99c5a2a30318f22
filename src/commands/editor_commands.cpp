#include "base/files.h"
#include "commands/answers.h"
#include "commands/editor_lines.h"
#include "commands/tables.h"
#include "editor/clips.h"
#include "editor/edit_copy.h"
#include "editor/open_for_change.h"
#include "editor/retranslate.h"
#include "editor/speaker_check.h"
#include "shell/file_dialogs.h"
#include "shell/window_shell.h"

namespace {

// What the function gives, as the one member of an object.
template <class Value>
auto answers(const char* key, Result<Value> (*function)(const std::string& project_id))
{
    return [=](const std::string& project_id) -> Result<JsonRecord> {
        Value value = TRY(function(project_id));
        return JsonRecord{{key, std::move(value)}};
    };
}

// ---- Lines ----

Result<JsonRecord> load_srt(const std::string& project_id, const std::string& track)
{
    const Track read = TRY(read_track(track));
    auto lines = TRY(load_subtitles(project_id, read));
    if (!lines)
        return JsonRecord{
            {"success", false}, {"error", "SRT file not found"}, {"entries", JsonRecord::array()}};
    return JsonRecord{{"success", true}, {"entries", line_entries(*lines)}, {"project_id", project_id}};
}

Result<JsonRecord> save_srt(const std::string& project_id, const std::string& track, const Json& entries)
{
    const EditedSubtitles subtitles = TRY(read_subtitles(track, entries));
    int clips = TRY(save_subtitles(project_id, subtitles));
    return JsonRecord{{"success", true}, {"message", "SRT saved"}, {"clips_removed", clips}};
}

Result<JsonRecord> import_srt(const CallContext& call, const std::string& project_id)
{
    const std::vector<std::string> chosen =
        pick_paths(call.shell, {.kind = FileDialog::OpenFile, .filters = {{"Subtitle Files", {"srt"}}}});
    if (chosen.empty())
        return JsonRecord{{"cancelled", true}};
    const int left_out = TRY(import_subtitles(project_id, find_shown_file(chosen.front())));
    return JsonRecord{{"cancelled", false}, {"imported", true}, {"left_out", left_out}};
}

Result<JsonRecord> retranslate(const CallContext& call, const std::string& project_id,
                               std::vector<std::string> texts, std::vector<std::string> current,
                               std::vector<std::uint64_t> structural, bool include_edited)
{
    if (texts.empty())
        return JsonRecord{{"success", true}, {"translated", current}, {"locked", JsonRecord::array()}};
    const Retranslation done = TRY(retranslate_all(
        project_id, {std::move(texts), std::move(current), std::move(structural), include_edited},
        call.stop));
    return JsonRecord{{"success", true},
                      {"translated", done.translated.texts},
                      {"fallback", done.translated.fallbacks},
                      {"locked", done.locked},
                      {"edited_count", done.by_hand}};
}

// ---- Pending changes ----

Result<JsonRecord> init_copy(const std::string& project_id)
{
    EditCopy copy = TRY(init_edit(project_id));
    return JsonRecord{{"has_edit", copy.existed}, {"settings", std::move(copy.settings)}};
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

Result<JsonRecord> discard(const std::string& project_id)
{
    const auto [edits, clips] = TRY(discard_edits(project_id));
    return JsonRecord{{"discarded_settings", edits.settings}, {"discarded_srt", edits.srt},
                      {"discarded_wording", false}, // what the machine said stays true
                      {"discarded_source", edits.source},     {"discarded_speakers", edits.speakers},
                      {"discarded_emotions", edits.emotions}, {"clips_removed", clips}};
}

Result<> apply_settings(const std::string& project_id)
{
    TRY(open_for_change(project_id));
    return apply_edit_settings(project_id);
}

Result<JsonRecord> apply_srt(const std::string& project_id)
{
    TRY(open_for_change(project_id));
    int clips = TRY(apply_edit_srt(project_id));
    return JsonRecord{{"success", true}, {"clips_removed", clips}};
}

// ---- Sound ----

// The page may load the clip.
template <auto find>
Result<JsonRecord> find_clip(const CallContext& call, const std::string& project_id, std::int32_t index)
{
    const LineClip clip = TRY(find(project_id, index, call.stop));
    if (clip.exists)
        call.shell.allow_file(clip.file);
    JsonRecord answer{{"path", clip.file.string()}, {"exists", clip.exists}};
    if (!clip.error.empty())
        answer["error"] = clip.error;
    return answer;
}

Result<JsonRecord> generate_clip(const CallContext& call, const std::string& project_id, std::int32_t index)
{
    const fs::path clip = TRY(speak_line(project_id, index, call.stop));
    return JsonRecord{
        {"success", true}, {"project_id", project_id}, {"index", index}, {"clip_path", clip.string()}};
}

Result<JsonRecord> preload_tts(const CallContext& call, const std::string& project_id)
{
    if (TRY(preload_speech(project_id, call.stop)))
        return JsonRecord{{"success", true}};
    return JsonRecord{{"skipped", "pipeline_running"}, {"success", true}};
}

}

// Each change must find the one before it done: two quick saves, a discard after a save.
std::vector<Command> editor_commands()
{
    return {
        command("editor_load_srt", Runs::InOrder, {"projectId", "srtType"}, load_srt),
        command("editor_save_srt", Runs::InOrder, {"projectId", "srtType", "entries"}, save_srt),
        command("editor_import_srt", Runs::Task, {"projectId"}, import_srt),
        command("editor_init_edit", Runs::InOrder, {"projectId"}, init_copy),
        command("editor_get_changed_keys", Runs::InOrder, {"projectId"}, answers("keys", get_changed_keys)),
        command("editor_update_settings", Runs::InOrder, {"projectId", "settings"},
                succeeds(update_edited_settings)),
        command("editor_set_font", Runs::InOrder, {"projectId", "fontFamily"}, succeeds(set_edited_font)),
        command("editor_apply_settings", Runs::InOrder, {"projectId"}, succeeds(apply_settings)),
        command("editor_apply_srt", Runs::InOrder, {"projectId"}, apply_srt),
        command("editor_discard_edits", Runs::InOrder, {"projectId"}, discard),
        command("editor_has_edits", Runs::InOrder, {"projectId"}, has_edits),
        command("editor_load_emotions", Runs::InOrder, {"projectId"}, answers("emotions", load_emotions)),
        command("editor_save_emotions", Runs::InOrder, {"projectId", "emotions"},
                [](const std::string& project_id, const Json& emotions) -> Result<JsonRecord> {
                    TRY(save_emotions(project_id, emotions));
                    return JsonRecord{{"ok", true}};
                }),
        command("editor_get_clips_metadata", Runs::InOrder, {"projectId"},
                answers("metadata", get_clips_metadata)),
        command("set_segment_speaker", Runs::InOrder, {"projectId", "segmentIndex", "speaker"},
                set_segment_speaker),
        command("set_speaker_voice_command", Runs::InOrder, {"projectId", "speaker", "role"},
                set_speaker_voice),
        command("check_clone_references", Runs::InOrder, {"projectId"}, check_clone_references),
        command("editor_get_clip_audio", Runs::Task, {"projectId", "index"}, find_clip<get_dubbed_clip>),
        command("editor_get_original_clip_audio", Runs::Task, {"projectId", "index"},
                find_clip<get_original_clip>),
        command("editor_generate_clip", Runs::Task, {"projectId", "index"}, generate_clip),
        command("editor_preload_tts", Runs::Task, {"projectId"}, preload_tts),
        command("editor_release_tts", Runs::Task, {}, succeeds(release_speech)),
        command("editor_retranslate_all", Runs::Task,
                {"projectId", "texts", "current", "structural", "includeEdited"}, retranslate),
    };
}
