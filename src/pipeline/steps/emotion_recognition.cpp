#include "speech/emotion_recognition.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "models/model_registry.h"
#include "pipeline/engine_progress.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "projects/project_facts.h"

Result<> run_emotion_step(const StepContext& context)
{
    log_info(PIPELINE_LOG, "[Pipeline] Emotion recognition step started");
    EmotionRequest request{
        .subtitles = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt"),
    };
    if (!path_exists(request.subtitles))
        return coded_failure("ERR_FILE_NOT_FOUND", "SRT file not found, cannot perform emotion recognition");
    request.audio = TRY(find_sound(context, {"original.wav", "vocals.wav"}));

    request.recognizer = context.hand_over.take<SenseVoiceRecognizer>();

    context.show_message("pipeline.model.emotion");
    const auto emotions = TRY(with_model("sense-voice", context.stop, [&](const fs::path& folder) {
        request.model_dir = folder;
        auto progress = [&](int percent, std::string_view text) {
            show_engine_progress(context, percent, text);
        };
        return recognize_emotions(request, progress, context.stop);
    }));

    const fs::path file = srt_dir(context.project_dir) / "emotions.json";
    if (Result<> written = write_file_atomic(file, pretty_json_text(JsonRecord(emotions))); !written) {
        log_error(PIPELINE_LOG, "[Pipeline] Failed to write emotions.json to {}: {}", file, written.error());
        return coded_failure("ERR_PIPELINE_FAILED", "Failed to save processing result: {}", written.error());
    }
    log_info(PIPELINE_LOG, "[Pipeline] Emotion recognition complete: {} segments → {}", emotions.size(),
             file);
    return {};
}
