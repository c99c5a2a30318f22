#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/steps/speech_recognition.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/vocal_separation.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "subtitles/gender_split_map.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// Of this step, in percent, for taking the voices out of the sound.
constexpr int SEPARATION_SHARE = 40;

void store_language(const std::string& project_id, const std::string& language)
{
    if (language.empty())
        return;
    log_info(LOG, "[Pipeline] Detected source language: {}", language);
    if (auto stored = update_project_fields(project_id, {{"original_lang", language}}); !stored)
        log_warn(LOG, "[Pipeline] Failed to write detected language original_lang: {}", stored.error());
}

// `start` is how far the step is already, in percent.
Result<> recognize(const StepContext& context, const fs::path& audio, int start)
{
    const fs::path subtitles = srt_dir(context.project_dir) / "original.srt";
    std::error_code ignored;
    fs::create_directories(subtitles.parent_path(), ignored);
    const AsrSettings settings = resolve_asr_settings(context.project);
    log_info(LOG, "[Pipeline] ASR input: {}, output: {}, language hint: {}, Whisper model tier: {}", audio,
             subtitles, settings.language_hint, settings.whisper_model);
    const std::string language = TRY(run_asr_step(context, audio, subtitles, settings, start));
    fs::remove(gender_split_map_path(context.project_dir), ignored); // it told of the lines before
    store_language(context.project_id, language);
    return {};
}

}

Result<> recognize_subtitles_step(const StepContext& context)
{
    fs::path vocals = resolve_with_legacy_path(context.project_dir, voice_dir, "vocals.wav");
    fs::path original = resolve_with_legacy_path(context.project_dir, voice_dir, "original.wav");
    if (!path_exists(vocals) && !path_exists(original)) // deleted since it was made
        TRY(extract_audio_step(context));
    bool voices_alone = TRY(separate_vocals_for_asr(context, SEPARATION_SHARE));
    return recognize(context, voices_alone ? vocals : original, SEPARATION_SHARE);
}

Result<> run_speech_recognition_step(const StepContext& context)
{
    fs::path audio;
    for (const char* name :
         {"roformer_vocals.wav", "vocals.wav", "original.wav"}) { // the clearest voices first
        audio = resolve_with_legacy_path(context.project_dir, voice_dir, name);
        if (path_exists(audio))
            break;
    }
    if (!path_exists(audio)) {
        log_error(LOG, "[Pipeline] Input audio does not exist: {}", audio);
        return coded_failure("ERR_FILE_NOT_FOUND", "Missing audio file");
    }
    TRY(recognize(context, audio, 0));
    // A remix speaks what the user made of the recognised lines; those are gone.
    if (std::error_code ignored; project_type_of(context.project) == ProjectType::VideoDub)
        fs::remove(srt_dir(context.project_dir) / "target.srt", ignored);
    return {};
}
