#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/steps/speech_recognition.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/vocal_separation.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// Of this step, in percent, for taking the voices out of the sound.
constexpr int SEPARATION_SHARE = 40;

void store_language(const std::string& project_id, const std::string& language)
{
    if (language.empty())
        return;
    log_info(LOG, "[SubtitleBurn] Detected source language: {}", language);
    if (auto stored = update_project_fields(project_id, {{"original_lang", language}}); !stored)
        log_warn(LOG, "[SubtitleBurn] Failed to write detected language original_lang: {}", stored.error());
}

}

Result<> recognize_subtitles_step(const StepContext& context)
{
    std::error_code ignored;
    fs::path vocals = resolve_with_legacy_path(context.project_dir, voice_dir, "vocals.wav");
    fs::path original = resolve_with_legacy_path(context.project_dir, voice_dir, "original.wav");
    if (!path_exists(vocals) && !path_exists(original)) // deleted since it was made
        TRY(extract_audio_step(context));
    bool voices_alone = TRY(separate_vocals_for_asr(context, SEPARATION_SHARE));
    const fs::path& audio = voices_alone ? vocals : original;

    fs::path subtitles = srt_dir(context.project_dir) / "original.srt";
    fs::create_directories(subtitles.parent_path(), ignored);
    AsrSettings settings = resolve_asr_settings(context.project);
    log_info(LOG, "[SubtitleBurn] ASR input: {}, output: {}, language hint: {}, Whisper model tier: {}",
             audio, subtitles, settings.language_hint, settings.whisper_model);
    store_language(context.project_id,
                   TRY(run_asr_step(context, audio, subtitles, settings, SEPARATION_SHARE)));
    return {};
}
