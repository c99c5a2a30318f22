#include "pipeline/engine_progress.h"

#include <algorithm>
#include <optional>

namespace {

constexpr std::pair<std::string_view, std::string_view> FIXED_TEXTS[] = {
    {"Loading audio...", "pipeline.engine.loading_audio_pct"},
    {"Done", "pipeline.engine.done_pct"},
    {"Transcription complete", "pipeline.engine.transcription_complete_pct"},
    {"Separation complete, saving...", "pipeline.engine.separation_saving_pct"},
    {"Loading separation model...", "pipeline.engine.model_separation_pct"},
    {"Writing vocals...", "pipeline.engine.writing_vocals_pct"},
    {"Writing subtitles...", "pipeline.engine.writing_subtitles_pct"},
    {"Vocal separation complete", "pipeline.engine.vocal_separation_complete_pct"},
    {"Separation complete", "pipeline.engine.separation_complete_pct"},
    {"Retrying with CPU (CoreML incompatible)...", "pipeline.engine.retry_cpu_pct"},
    {"Translation complete", "pipeline.engine.translation_complete_pct"},
    {"Starting MLX transcription...", "pipeline.engine.starting_mlx_transcription_pct"},
    {"Processing", "pipeline.engine.processing_pct"},
    {"Post-processing...", "pipeline.engine.post_processing_pct"},
    {"Loading speaker models...", "pipeline.engine.speaker_models_pct"},
    {"Loading MLX Whisper model...", "pipeline.engine.mlx_whisper_model_pct"},
    {"Emotion recognition complete", "pipeline.engine.emotion_complete_pct"},
    {"Correction complete", "pipeline.engine.correction_complete_pct"},
    {"Analyzing speakers...", "pipeline.engine.analyzing_speakers_pct"},
};

bool is_ascii_digits(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

std::string_view in_parentheses(std::string_view text)
{
    std::size_t open = text.find('(');
    std::size_t close = text.find(')', open);
    return close == text.npos ? "" : text.substr(open + 1, close - open - 1);
}

}

EngineMessage engine_progress_ui_key(std::string_view text, int percent)
{
    if (text.starts_with("Separating vocals")) {
        std::string_view inner = in_parentheses(text),
                         number = inner.substr(0, inner.find_last_not_of('%') + 1);
        if (is_ascii_digits(number))
            return {"pipeline.vocals_separate.percent", {std::string(number)}};
    }
    for (auto [fixed, id] : FIXED_TEXTS)
        if (text == fixed)
            return {id, {fmt::to_string(percent)}};
    return {"pipeline.engine.progress", {std::string(text), fmt::to_string(percent)}};
}

void show_engine_progress(const StepContext& context, int percent, std::string_view text)
{
    EngineMessage message = engine_progress_ui_key(text, percent);
    context.show_message(message.id, message.params);
    context.progress.show_step_bar(context.step, percent);
}
