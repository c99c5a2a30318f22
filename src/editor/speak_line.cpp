// One line spoken anew, without a run.
#include "base/files.h"
#include "base/log.h"
#include "editor/clip_line.h"
#include "editor/clips.h"
#include "editor/log.h"
#include "editor/open_for_change.h"
#include "pipeline/given_voices.h"
#include "pipeline/pipeline.h"
#include "projects/project_facts.h"
#include "voices/clip_timing.h"
#include "voices/role_choice.h"
#include "voices/tts_platform.h"

namespace {

struct SpeechSettings {
    std::string tier, language;
};

// As the next dub will be made.
SpeechSettings speech_settings(const Json& record)
{
    return {wanted_quality(record), dub_language(record)};
}

// The recording that the whole dub imitated, when there is one already.
std::optional<fs::path> dub_reference(const fs::path& project_folder)
{
    Json run = read_json_file(voice_dir(project_folder) / "tts_run.json").value_or(Json());
    std::string file = member_or(run, "reference_audio", "");
    return path_exists(file) ? std::optional<fs::path>(file) : std::nullopt;
}

// `is_new`: the user has chosen other voices since the dub.
Result<ChosenVoice> choose_voice(const fs::path& project_folder, const fs::path& subtitles,
                                 const ClipLine& line, bool is_new, std::stop_token stop)
{
    const std::vector<SrtCue> cues = TRY(read_srt_file(subtitles));
    std::optional<ChosenVoice> own =
        TRY(voice_of_line(project_folder, line.record, cues, line.cue.index, stop));
    if (own)
        return *std::move(own);
    auto reference = is_new ? std::nullopt : dub_reference(project_folder);
    if (!reference)
        reference = TRY(recording_for_all(project_folder, line.record, std::move(stop)));
    return ChosenVoice{member_or(line.record, "bytedance_speaker", ""), reference};
}

// How the line was spoken joins what is known of the others.
void store_timing(const fs::path& project_folder, const fs::path& clip_folder, int index)
{
    const fs::path file = project_folder / CLIP_TIMINGS;
    Json spoken = read_json_file(clip_folder / file.filename()).value_or(Json());
    Result<std::optional<Json>> known = read_json_or_set_aside(file);
    if (!known) { // the others' rows must not get lost
        log_warn(EDITOR_LOG, "[Editor] The timing of clip {} is not kept: {}", index, known.error());
        return;
    }
    Json rows = known->value_or(Json());
    if (!rows.is_object())
        rows = Json::object();
    const std::string key = std::to_string(index);
    rows.erase(key);
    if (spoken.contains(key)) // the cloud does not tell
        rows[key] = spoken[key];
    snapshot_pre_edit_file(file, "{}");
    if (Result<> written = write_file_atomic(file, pretty_json_text(rows)); !written)
        log_warn(EDITOR_LOG, "[Editor] Failed to write clips_metadata.json: {}", written.error());
}

}

Result<fs::path> speak_line(const std::string& id, std::int32_t index, std::stop_token stop)
{
    EditedProject project = TRY(open_for_change(id));
    const fs::path folder = project.folder;
    const ClipLine line = TRY(find_clip_line(project, Track::Target, index));
    const bool has_new_voice = !has_same_voice(*project.record, line.record);
    project.lock.unlock();

    const SpeechSettings settings = speech_settings(line.record);
    const ChosenVoice voice = TRY(choose_voice(folder, target_file(project), line, has_new_voice, stop));
    (void)make_folder(voice_dir(folder)); // old projects have none
    const StagingGuard clips(staging_path_beside(voice_dir(folder) / "line", "clips"));
    if (Result<> made = make_folder(clips.path()); !made)
        return failure("Failed to create clips dir: {}", made.error());
    log_info(EDITOR_LOG, "[Editor] generate_clip: project={}, index={}, prompt_audio={}, quality={}", id,
             index, voice.reference.value_or("").string(), settings.tier);
    SpokenClips spoken(folder);
    SynthesisOutcome outcome =
        TRY(route_and_synthesize({.tts_model = settings.tier,
                                  .speaker = is_cloud_voice_value(voice.voice) ? voice.voice : "",
                                  .synthesis = {.subtitles = target_file(project),
                                                .output = clip_path(clips.path(), index),
                                                .reference = voice.reference,
                                                .only_cue = index,
                                                .clip_folder = clips.path(),
                                                .language = settings.language,
                                                .spoken = &spoken,
                                                .stop = std::move(stop)}}));
    if (!outcome.dropped_cues.empty())
        log_warn(EDITOR_LOG, "[Editor] Regenerated clip {} is incomplete: {}", index,
                 summarize_unvoiced_cues(outcome.dropped_cues));
    project = TRY(store_clip(id, Track::Target, line, outcome.audio_path));
    store_timing(project.folder, clips.path(), index);
    return clip_of(project.folder, Track::Target, index);
}

Result<bool> preload_speech(const std::string& id, std::stop_token stop)
{
    if (pipeline_runs().running_project()) {
        log_info(EDITOR_LOG,
                 "[Editor] preload_tts skipped: pipeline is running (project={}) — not competing for memory",
                 id);
        return false;
    }
    EditedProject project = TRY(open_edited_project(id));
    const Json record = TRY(record_with_edits(project));
    project.lock.unlock(); // loading the models takes long
    const SpeechSettings settings = speech_settings(record);
    log_info(EDITOR_LOG, "[Editor] preload_tts: project={}, quality={}, language={}", id, settings.tier,
             settings.language);
    TRY(ensure_speech_models(choose_speech_route(settings.tier, settings.language), std::move(stop)));
    TRY(platform_preload(settings.tier, settings.language));
    return true;
}

Result<> release_speech()
{
    log_info(EDITOR_LOG, "[Editor] release_tts: 释放 TTS 模型缓存");
    return release_speech_engines();
}
