/*
 * Decides what a dub is spoken with before any line is spoken: the text, each line's room in the
 * film, the engine and the shared voice. plan_speech() runs the steps in a fixed order, because
 * the rooms are measured on the frozen subtitles and the shared voice depends on the route.
 * Missing subtitles or a missing route end the plan, while a failed voice analysis or snapshot
 * only makes it plainer. can_speak() checks voice, route and login alone, without reading
 * subtitles.
 */
#include "pipeline/steps/speech_plan.h"

#include <algorithm>

#include "account/auth.h"
#include "account/service.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/given_voices.h"
#include "pipeline/log.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"
#include "voices/tts_platform.h"

namespace {

// ---- What is spoken ----

Result<fs::path> freeze_subtitles(const StepContext& context)
{
    // The translation comes first; the original lines are spoken only if there is none.
    fs::path chosen = resolve_with_legacy_path(context.project_dir, srt_dir, "target.srt");
    if (is_missing(chosen))
        chosen = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt");
    if (is_missing(chosen)) {
        log_error(PIPELINE_LOG, "[Pipeline] No subtitle file found (tried target.srt and original.srt)");
        return coded_failure("ERR_FILE_NOT_FOUND", "Missing subtitle file (target.srt or original.srt)");
    }
    log_info(PIPELINE_LOG, "[Pipeline] Subtitles to speak: {}", chosen);
    // Only a file that reads well but holds no cue ends here. One that cannot be read passes, and
    // plan_rooms() reports it.
    if (auto cues = read_srt_file(chosen); cues && cues->empty())
        return coded_failure("ERR_NO_SPEECH", "There is no line in {}", chosen.string());
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());

    // The subtitles are read several times during a dub, and rooms are looked up by cue number. An
    // edit in between would give lines the rooms of others, so all readers get this copy.
    fs::path snapshot = srt_dir(context.project_dir) / "target.srt.tts_snapshot";
    if (auto copied = copy_file_atomic(chosen, snapshot); !copied) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Failed to create SRT snapshot, falling back to original target.srt");
        return chosen;
    }
    return snapshot;
}

// ---- When ----

// When each line's voice begins in the film, so that the new one begins there too.
OnsetMap find_onsets(const StepContext& context, const fs::path& subtitles)
{
    // Onsets are a refinement: without the separated voices, or after a failed analysis, the map
    // is empty and the plan goes on.
    fs::path vocals = resolve_with_legacy_path(context.project_dir, voice_dir, "vocals.wav");
    if (!path_exists(vocals)) {
        log_warn(PIPELINE_LOG, "[Pipeline] VAD: vocals.wav does not exist, skipping VAD");
        return {};
    }
    Result<OnsetMap> found = analyze_voice_onsets(
        vocals, subtitles, voice_dir(context.project_dir) / "vad_offsets.json", context.stop);
    if (!found)
        log_warn(PIPELINE_LOG, "[Pipeline] VAD analysis failed, not using voice alignment: {}",
                 found.error());
    return found.value_or(OnsetMap());
}

Result<std::vector<LineRoom>> plan_rooms(const StepContext& context, const fs::path& subtitles)
{
    const Result<std::vector<SrtCue>> cues = read_srt_file(subtitles);
    if (!cues)
        return failure("Failed to parse subtitles: {}", cues.error());
    const MediaInfo& film = context.film;
    // An estimated length might cut off the last line or leave it too much room, so it counts as
    // open. A measured 90 stays 90; an estimated 90 or none becomes OPEN_END.
    const double film_end = film.is_duration_estimated ? OPEN_END : film.duration.value_or(OPEN_END);
    return find_line_rooms(*cues, find_onsets(context, subtitles), film_end);
}

// ---- Whose voice ----

bool names_voice(const Json& project)
{
    return !member_or(project, "target_role", "").empty() ||
           !member_or(project, "custom_ref_audio_path", "").empty();
}

// Needs plan.route, which has to be set before. It settles the voice mode first, since whether a
// voice is lacking depends on it.
Result<> choose_project_voice(const StepContext& context, SpeechPlan& plan)
{
    plan.voice_mode = member_or(context.project, "voice_clone_mode", 1);
    // Mode 0 is written into the plan, not the project, so everything that asks plan.clones()
    // later follows the fallback.
    if (plan.clones() && !clones_voices(context.project)) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Cross-language voice cloning disabled by config "
                 "(voice_clone_cross_language=false). Falling back to a built-in target-language voice.");
        context.show_message("pipeline.tts_synthesis.builtin_voice");
        plan.voice_mode = 0;
    } else if (plan.clones() && crosses_languages(context.project)) {
        context.show_message("pipeline.tts_synthesis.voice_clone");
    }
    plan.reference = TRY(recording_for_all(context.project_dir, context.project, context.stop));
    // True only for built-in voices on a local engine, when the project names a voice and no
    // recording came back. An online route can speak without one. find_voice() tells the user once
    // a speaker depends on it.
    plan.lacks_voice =
        !plan.clones() && !plan.reference && plan.route->engine && names_voice(context.project);
    return {};
}

}

TrackLevel track_level(const Json& project)
{
    // A missing setting is null, which differs from false and so counts as normalized. Only a
    // stored false turns it off.
    return {project.value("loudness_normalize", Json()) != false, member_or(project, "volume_adjustment", 0)};
}

Result<> can_speak(const Json& project)
{
    TRY(check_project_voice(project));
    const SpeechRoute* route = TRY(find_speech_route(wanted_quality(project), dub_language(project),
                                                     member_or(project, "bytedance_speaker", "")));
    // A route with an engine needs no account; the login is looked up only for one without.
    return route->engine || load_auth_token() ? Result<>() : not_logged_in();
}

Result<SpeechPlan> plan_speech(const StepContext& context)
{
    SpeechPlan plan;
    plan.subtitles = TRY(freeze_subtitles(context));
    plan.rooms = TRY(plan_rooms(context, plan.subtitles));
    plan.language = dub_language(context.project);
    const std::string quality = wanted_quality(context.project);
    plan.route =
        TRY(find_speech_route(quality, plan.language, member_or(context.project, "bytedance_speaker", "")));
    // The route may have another tier than the one asked for. The dub goes on with it, and the
    // user is told.
    if (plan.route->tier != quality)
        context.tell(OTHER_ENGINE);
    TRY(choose_project_voice(context, plan));
    log_info(PIPELINE_LOG, "[Pipeline] TTS quality: {} (asked for: {})", plan.route->tier, quality);
    return plan;
}
