#include "pipeline/steps/speech_plan.h"

#include <algorithm>

#include "account/auth.h"
#include "account/service.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/given_voices.h"
#include "projects/project_facts.h"
#include "settings/config.h"
#include "speakers/gender_native.h"
#include "subtitles/srt.h"
#include "voices/role_choice.h"
#include "voices/speaker_reference.h"
#include "voices/tts_platform.h"
#include "voices/voice_reference.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// ---- What is spoken ----

Result<fs::path> freeze_subtitles(const StepContext& context)
{
    fs::path chosen = resolve_with_legacy_path(context.project_dir, srt_dir, "target.srt");
    if (!path_exists(chosen))
        chosen = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt");
    if (!path_exists(chosen)) {
        log_error(LOG, "[Pipeline] No subtitle file found (tried target.srt and original.srt)");
        return coded_failure("ERR_FILE_NOT_FOUND", "Missing subtitle file (target.srt or original.srt)");
    }
    log_info(LOG, "[Pipeline] Subtitles to speak: {}", chosen);
    if (auto cues = read_srt_file(chosen); cues && cues->empty())
        return coded_failure("ERR_NO_SPEECH", "There is no line in {}", chosen.string());
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());

    fs::path snapshot = srt_dir(context.project_dir) / "target.srt.tts_snapshot";
    if (auto copied = copy_file_atomic(chosen, snapshot); !copied) {
        log_warn(LOG, "[Pipeline] Failed to create SRT snapshot, falling back to original target.srt");
        return chosen;
    }
    return snapshot;
}

// ---- Whose voice ----

std::string film_gender(const StepContext& context)
{
    Result<GenderEstimate> heard = detect_file_gender(film_voices(context.project_dir), context.stop);
    if (!heard)
        log_warn(LOG, "[Pipeline] Gender detection failed: {}, will pick any voice", heard.error());
    return std::string(gender_text(heard ? heard->gender : Gender::Unknown));
}

std::optional<fs::path> builtin_voice(const StepContext& context, const SpeechPlan& plan)
{
    Json settings = context.project;
    settings["voice_clone_mode"] = 0;
    if (member_or(settings, "target_role", "").empty()) {
        std::string gender = plan.crosses_languages ? film_gender(context) : "unknown";
        if (auto role = choose_builtin_role(base_language(plan.language), gender, {})) {
            log_info(LOG, "[Pipeline] Auto-selected built-in role: {} (gender={})", *role, gender);
            settings["target_role"] = *role;
        }
    }
    return ensure_role_audio(context.project_dir, settings, shared_s3_client(), context.stop);
}

bool names_voice(const Json& project)
{
    return !member_or(project, "target_role", "").empty() ||
           !member_or(project, "custom_ref_audio_path", "").empty();
}

void choose_project_voice(const StepContext& context, SpeechPlan& plan)
{
    plan.voice_mode = member_or(context.project, "voice_clone_mode", 1);
    if (plan.clones() && !clones_voices(context.project)) {
        log_warn(LOG,
                 "[Pipeline] Cross-language voice cloning disabled by config "
                 "(voice_clone_cross_language=false). Falling back to a built-in target-language voice.");
        context.show_message("pipeline.tts_synthesis.builtin_voice");
        plan.voice_mode = 0;
    } else if (plan.clones() && plan.crosses_languages) {
        context.show_message("pipeline.tts_synthesis.voice_clone");
    }
    if (!plan.clones()) {
        plan.reference = builtin_voice(context, plan);
        plan.lacks_voice = !plan.reference && plan.route->engine && names_voice(context.project);
        return;
    }
    plan.reference = resolve_reference_audio(context.project_dir, context.project);
    if (plan.reference)
        plan.reference =
            only_speech(*plan.reference, voice_dir(context.project_dir) / "clone_ref_vad.wav", context.stop);
}

// ---- Which engine ----

std::string wanted_quality(const Json& project)
{
    std::string quality = member_or(project, "tts_model", "");
    if (quality.empty())
        quality = get_config_string("tts_model");
    return quality.empty() ? "fast" : quality;
}

}

Result<> can_speak(const Json& project)
{
    std::string language = target_language(project);
    const SpeechRoute* route =
        TRY(find_speech_route(wanted_quality(project), language.empty() ? "en" : language,
                              member_or(project, "bytedance_speaker", "")));
    return route->engine || load_auth_token() ? Result<>() : not_logged_in();
}

Result<SpeechPlan> plan_speech(const StepContext& context)
{
    SpeechPlan plan;
    plan.subtitles = TRY(freeze_subtitles(context));
    plan.crosses_languages = crosses_languages(context.project);
    plan.language = target_language(context.project);
    if (plan.language.empty())
        plan.language = "en";
    const std::string quality = wanted_quality(context.project);
    plan.route =
        TRY(find_speech_route(quality, plan.language, member_or(context.project, "bytedance_speaker", "")));
    if (plan.route->tier != quality)
        context.tell(OTHER_ENGINE);
    choose_project_voice(context, plan);
    log_info(LOG, "[Pipeline] TTS quality: {} (asked for: {})", plan.route->tier, quality);
    return plan;
}
