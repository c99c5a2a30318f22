// The dub's voices: target.srt becomes voice/target.wav.
#include <algorithm>
#include <cmath>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/time.h"
#include "media/audio.h"
#include "media/wav.h"
#include "models/model_registry.h"
#include "pipeline/flow.h"
#include "pipeline/log.h"
#include "pipeline/project_files.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/synthesize_speakers.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"
#include "voices/tts_platform.h"

namespace {

// Both the loudness pass and the manifest read this value, so tts_run.json names the level that
// was really asked for.
constexpr double TARGET_LUFS = -16;

// Synthesis writes to this path, change_track replaces the file there, and both lengths in the
// manifest are measured from it. The track keeps this one name through every stage.
fs::path track_of(const StepContext& context)
{
    return voice_dir(context.project_dir) / "target.wav";
}

// ---- One voice ----

Result<std::vector<DroppedCue>> synthesize_one_voice(const StepContext& context, const SpeechPlan& plan,
                                                     SpokenClips& spoken)
{
    if (plan.lacks_voice)
        context.tell(VOICE_MISSING);
    // Only a failed call ends the step here. A switch to another engine or some dropped lines
    // still count as success: the first is told to the user, the second is logged and handed back.
    SynthesisOutcome outcome =
        TRY(route_and_synthesize({.tts_model = std::string(plan.route->tier),
                                  .speaker = member_or(context.project, "bytedance_speaker", ""),
                                  .synthesis = {.subtitles = plan.subtitles,
                                                .output = track_of(context),
                                                .reference = plan.reference,
                                                .clip_folder = voice_dir(context.project_dir) / "clips",
                                                .rooms = plan.rooms,
                                                .language = plan.language,
                                                .spoken = &spoken,
                                                .progress = [&](int percent) { context.report(percent); },
                                                .stop = context.stop}}));
    if (outcome.used_fallback)
        context.tell(OTHER_ENGINE);
    if (!outcome.dropped_cues.empty())
        log_warn(PIPELINE_LOG, "[Pipeline] Dubbing has holes: {}",
                 summarize_unvoiced_cues(outcome.dropped_cues));
    // A member of a local is not moved by itself on return, so without std::move the list would be
    // copied.
    return std::move(outcome.dropped_cues);
}

// Of a line like "..." nobody misses the speech.
bool words_are_missing(const fs::path& subtitles, std::span<const DroppedCue> dropped)
{
    // Subtitles that cannot be read count as no cues. The answer is then false, and the finished
    // dub does not fail over a mere notice.
    const std::vector<SrtCue> cues = read_srt_file(subtitles).value_or(std::vector<SrtCue>());
    return std::ranges::any_of(cues, [&](const SrtCue& cue) {
        // Cues are matched by their index, not by their place in the list. If 3 and 7 were
        // dropped, and 3 is only dots while 7 has words, then 7 alone makes the answer true.
        return std::ranges::find(dropped, cue.index, &DroppedCue::index) != dropped.end() &&
               has_words(cue.text);
    });
}

// ---- The track's level ----

// Replaces the track by what `change` makes of it. Whatever fails, the film keeps the track that it has.
void change_track(const StepContext& context, const char* what, const char* name,
                  const std::function<Result<>(const fs::path& input, const fs::path& output)>& change)
{
    // The changed copy lies in the same folder as the track, so putting it in place is a rename
    // and the track is not written to while `change` still reads it.
    const fs::path track = track_of(context), changed = voice_dir(context.project_dir) / name;
    StagingGuard leftover(changed);
    Result<> done = change(track, changed);
    // A stopped change is not reported as a failure. This function returns nothing, so the caller
    // has to ask for the stop itself. A change that was done before the stop came is still put in
    // place.
    if (!done && context.stop.stop_requested())
        return;
    // This must be settled before `done` takes the result of the rename. "rejected" means that the
    // change itself failed, "unpublished" that it worked but could not replace the track;
    // afterwards the two look alike.
    const char* label = done ? "unpublished" : "rejected";
    if (done)
        done = rename_into_place(changed, track);
    if (done) {
        log_info(PIPELINE_LOG, "[Pipeline] {} complete", what);
        return;
    }
    std::string kept = "ffmpeg produced no file to inspect";
    // A change can fail before it writes anything. Then there is nothing to move aside, and the
    // message keeps its first wording.
    if (path_exists(changed)) {
        kept = fmt::format("what there is of it is preserved at {}", move_aside(changed, label).string());
        prune_preserved_outputs(voice_dir(context.project_dir), name);
    }
    log_error(PIPELINE_LOG, "[Pipeline] {} failed: {} - the video keeps the level that it has, and {}", what,
              done.error(), kept);
}

// Loudness comes first and volume second, each reading the track as the pass before left it. The
// other way round, normalizing would pull the track back to TARGET_LUFS and undo the user's
// volume. A pass that fails is only logged, and the next one still runs on the track that is
// there.
void finish_track(const StepContext& context)
{
    const TrackLevel level = track_level(context.project);
    if (!level.is_normalized)
        log_info(PIPELINE_LOG,
                 "[Pipeline] Loudness normalization disabled, keeping TTS output at its natural level");
    else
        change_track(context, "TTS loudness normalization", "target_normalized.wav",
                     [&](const fs::path& input, const fs::path& output) {
                         return normalize_loudness(input, output, TARGET_LUFS, context.stop);
                     });
    if (level.volume_change != 0)
        change_track(context, "Volume adjustment", "target_volume_adj.wav",
                     [&](const fs::path& input, const fs::path& output) {
                         return adjust_wav_volume(input, level.volume_change, output, context.stop);
                     });
}

// ---- How it was made ----

JsonRecord rounded(std::optional<double> seconds)
{
    // Rounds to hundredths: 12.3456 becomes 1234.56, then 1235, then 12.35. A length that could
    // not be measured becomes null, so that it cannot be taken for a track of no length.
    return seconds ? JsonRecord(std::round(*seconds * 100) / 100) : JsonRecord(nullptr);
}

// Has to run after finish_track, because "target_final" is measured here from the file on disk,
// while `length_before` was measured by the caller before the level was changed. The values under
// "post_processing" are the project's settings, not what the passes reported.
void write_manifest(const StepContext& context, const SpeechPlan& plan, std::span<const DroppedCue> dropped,
                    std::optional<double> length_before)
{
    // A route may list no models, and front() on an empty list is undefined, so the name is then
    // left empty.
    std::string model = plan.route->models.empty() ? "" : std::string(plan.route->models.front());
    const TrackLevel level = track_level(context.project);
    JsonRecord lost = JsonRecord::array();
    for (const DroppedCue& cue : dropped)
        lost.push_back(to_json(cue));
    JsonRecord record{
        {"backend", plan.route->tier == "quality" ? "qwen3-onnx" : "onnx-fp32"},
        {"created_at", local_rfc3339_text()},
        {"dropped_cues", std::move(lost)},
        {"durations",
         {{"target_final", rounded(wav_duration_secs(track_of(context)))},
          {"target_pre_normalize", rounded(length_before)}}},
        {"model", model},
        {"model_dir", (get_models_dir() / model).string()},
        {"multi_speaker", has_several_speakers(context.project)},
        {"post_processing",
         {{"loudness_normalize", level.is_normalized},
          {"loudness_normalize_lufs", level.is_normalized ? JsonRecord(TARGET_LUFS) : JsonRecord(nullptr)},
          {"volume_adjustment", level.volume_change}}},
        {"quality", plan.route->tier},
        {"reference_audio", plan.reference ? JsonRecord(plan.reference->string()) : JsonRecord(nullptr)},
        {"vad_offsets_applied", path_exists(voice_dir(context.project_dir) / "vad_offsets.json")},
        {"voice_clone_mode", plan.voice_mode},
    };
    fs::path file = voice_dir(context.project_dir) / "tts_run.json";
    // The dub is already finished here, so a manifest that cannot be written costs a warning and
    // not the step.
    if (auto written = write_file_atomic(file, pretty_json_text(record)); !written)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to write TTS run manifest: {}", written.error());
    else
        log_info(PIPELINE_LOG, "[Pipeline] Wrote TTS run manifest: {}", file);
}

// Nothing when the speakers are not known, so that one voice has to do.
Result<std::optional<SpeakerAnalysis>> find_speakers(const StepContext& context)
{
    if (!has_several_speakers(context.project))
        return std::nullopt;
    // The outer Result tells whether loading worked, the inner optional whether there was an
    // analysis at all. The branches below treat the two differently.
    Result<std::optional<SpeakerAnalysis>> analysis = load_speaker_analysis(context.project_dir);
    if (analysis && *analysis)
        return *std::move(analysis);
    if (analysis) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Multi-speaker enabled but speakers.json not found, falling back to single "
                 "voice");
        return std::nullopt;
    }
    // This error ends the step instead of falling back. Moving the file aside could take a good
    // analysis away from the next run.
    if (analysis.error().kind == ErrorKind::Unreadable) // it may well be whole
        return std::unexpected(analysis.error());
    // The file is moved while the arguments of this message are worked out, so removing the
    // message would also remove the move.
    log_error(PIPELINE_LOG,
              "[Pipeline] Failed to load speaker analysis ({}), moving it aside to {}: every speaker in this "
              "project will be dubbed with one voice",
              analysis.error(), move_aside(speaker_analysis_path(context.project_dir)));
    return std::nullopt;
}

}

// The plan picks the route, the route names the models, and then either all speakers or one voice
// fill the same `spoken` and write the same track. Level and manifest come last, as both need the
// finished track.
Result<> run_tts_synthesis_step(const StepContext& context)
{
    log_info(PIPELINE_LOG, "[Pipeline] TTS synthesis started");
    // Nothing of an earlier dub may be taken for this one's.
    clean_outputs(find_step(flow_of(project_type_of(context.project)), context.step)->outputs,
                  context.project_dir, context.project);
    (void)make_folder(voice_dir(context.project_dir)); // old projects have none
    // The result for the voice folder is ignored above, but not this one: without a voice folder
    // the clips folder fails too, and the step ends here.
    if (Result<> made = make_folder(voice_dir(context.project_dir) / "clips"); !made)
        return failure("Failed to create clips directory: {}", made.error());

    SpeechPlan plan = TRY(plan_speech(context));
    context.show_message("pipeline.model.tts");
    TRY(ensure_speech_models(*plan.route, context.stop));
    context.show_message("pipeline.tts_synthesis.running");

    std::optional<SpeakerAnalysis> speakers = TRY(find_speakers(context));
    SpokenClips spoken(context.project_dir); // outlasts a cancel and a failure
    std::vector<DroppedCue> dropped = TRY(speakers ? synthesize_speakers(context, plan, *speakers, spoken)
                                                   : synthesize_one_voice(context, plan, spoken));
    // Reached only after a synthesis that succeeded, since TRY leaves earlier on a cancel or a
    // failure. What `spoken` holds is therefore not thinned out by a run that broke off.
    spoken.forget_others();
    if (words_are_missing(plan.subtitles, dropped))
        context.tell(LINES_MISSING);
    // Several speakers were wanted but no analysis was to be had. The dub with one voice counts as
    // a success, but gets neither a level change nor a manifest.
    if (has_several_speakers(context.project) && !speakers)
        return {}; // a makeshift stays as it is
    // Must be measured before finish_track, which replaces the very file that is read here.
    std::optional<double> length = wav_duration_secs(track_of(context));
    finish_track(context);
    // change_track returns quietly on a stop. Without this question a cancelled step would write
    // its manifest and report success.
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    write_manifest(context, plan, dropped, length);
    return {};
}
