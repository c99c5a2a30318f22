#include "base/files.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "pipeline/steps/correct_subtitles.h"
#include "pipeline/steps/speech_recognition.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/vocal_separation.h"
#include "projects/project.h"
#include "projects/project_facts.h"

namespace {

// Of this step, in percent, for taking the voices out of the sound.
constexpr int SEPARATION_SHARE = 40;

void store_language(const std::string& project_id, const std::string& language)
{
    if (language.empty())
        return;
    log_info(PIPELINE_LOG, "[Pipeline] Detected source language: {}", language);
    if (auto stored = update_project_fields(project_id, {{"original_lang", language}}); !stored)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to write detected language original_lang: {}",
                 stored.error());
}

// `start` is how far the step is already, in percent.
Result<> recognize(const StepContext& context, const fs::path& audio, int start)
{
    const fs::path subtitles = srt_dir(context.project_dir) / "original.srt";
    (void)make_folder(subtitles.parent_path());
    const AsrSettings settings = resolve_asr_settings(context.project);
    log_info(PIPELINE_LOG, "[Pipeline] ASR input: {}, output: {}, language hint: {}, Whisper model tier: {}",
             audio, subtitles, settings.language_hint, settings.whisper_model);
    const std::string language = TRY(run_asr_step(context, audio, subtitles, settings, start));
    store_language(context.project_id, language);
    return {};
}

}

Result<> recognize_subtitles_step(const StepContext& context)
{
    TRY(separate_vocals_for_asr(context, SEPARATION_SHARE));
    const fs::path audio = TRY(find_sound(context, {"vocals.wav", "original.wav"}));
    return recognize(context, audio, SEPARATION_SHARE);
}

Result<> run_speech_recognition_step(const StepContext& context)
{
    // Done by now, unless the record says so wrongly, as older versions could leave it.
    TRY(separate_vocals_for_asr(context, SEPARATION_SHARE));
    // The clearest voices first.
    const fs::path audio = TRY(find_sound(context, {"roformer_vocals.wav", "vocals.wav", "original.wav"}));
    TRY(recognize(context, audio, 0));
    if (project_type_of(context.project) != ProjectType::VideoDub)
        return {};
    // A remix speaks what the user made of the recognised lines; those are gone.
    std::error_code ignored;
    fs::remove(srt_dir(context.project_dir) / "target.srt", ignored);
    TRY(update_project_fields(context.project_id, {{LINES_CORRECTED, false}}));
    return has_several_speakers(context.project) ? Result<>() : correct_remix_lines(context);
}
