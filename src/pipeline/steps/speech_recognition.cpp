#include "pipeline/steps/speech_recognition.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "base/text.h"
#include "models/model_registry.h"
#include "pipeline/log.h"
#include "projects/project_facts.h"
#include "settings/config.h"
#include "speech/sensevoice_asr.h"
#include "speech/subtitle_merger.h"
#include "speech/vad_analyzer.h"
#include "speech/whisper_native.h"
#include "subtitles/gender_split_map.h"

namespace {

std::string whisper_model_of(const Json& project)
{
    constexpr std::pair<std::string_view, const char*> TIERS[] = {
        {"fast", "base"}, {"standard", "small"}, {"professional", "large-v3-turbo"}};
    std::string wanted = member_or(project, "whisper_model", "");
    for (auto [tier, model] : TIERS)
        if (wanted == tier)
            return model;
    if (wanted.empty())
        wanted = get_config_string("whisper_model");
    return wanted.empty() ? "base" : wanted;
}

bool is_sensevoice_language(std::string_view hint)
{
    std::string lower = to_lower(hint);
    return std::ranges::any_of(std::to_array<std::string_view>({"zh", "yue", "ja"}),
                               [&](std::string_view language) { return lower.starts_with(language); });
}

class Recognition
{
public:
    Recognition(const StepContext& context, const fs::path& audio, const fs::path& subtitles,
                const AsrSettings& settings, int start)
        : m_context(context), m_audio(audio), m_subtitles(subtitles), m_settings(settings), m_start(start)
    {}

    Result<std::string> run()
    {
        const std::string& hint = m_settings.language_hint;
        bool probes = hint == "auto";
        if (!probes && !is_sensevoice_language(hint))
            return with_whisper();

        auto heard = with_sensevoice();
        if (m_context.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (!heard) {
            log_warn(PIPELINE_LOG, "[Pipeline] SenseVoice ASR failed: {}, falling back to Whisper",
                     heard.error());
            return with_whisper();
        }
        // Of a language that it was not asked for, SenseVoice only knows these two well.
        if (probes && heard->language != "zh" && heard->language != "ja") {
            log_info(PIPELINE_LOG,
                     "[Pipeline] SenseVoice probe detected {} (raw={}), falling back to Whisper",
                     heard->language, heard->raw_language);
            return with_whisper();
        }
        log_info(PIPELINE_LOG, "[Pipeline] SenseVoice detected source language: {}", heard->language);
        if (read_bool_setting(m_context.project, "enable_emotion_recognition").value_or(false))
            m_context.hand_over.leave(std::make_shared<SenseVoiceOutput>(*heard)); // for its loaded model
        return heard->language;
    }

private:
    Result<SenseVoiceOutput> with_sensevoice()
    {
        m_context.show_message("pipeline.model.asr");
        return with_model("sense-voice", m_context.stop, [&](const fs::path& folder) {
            SenseVoiceRequest request{m_audio, m_subtitles, folder, {}};
            if (auto detector = ensure_model("silero-vad", m_context.stop))
                request.vad_model = *detector / "silero_vad.onnx";
            show_recognition();
            return transcribe_with_sensevoice(request, reporter(), m_context.stop);
        });
    }

    Result<std::string> with_whisper()
    {
        m_context.show_message("pipeline.model.asr");
        int attempts = 0;
        auto language = with_model(
            "whisper-ggml-" + m_settings.whisper_model, m_context.stop, [&](const fs::path& folder) {
                ++attempts;
                show_recognition();
                return transcribe_with_whisper({m_audio, m_subtitles, m_settings.language_hint,
                                                m_settings.whisper_model, folder.parent_path()},
                                               reporter(), m_context.stop);
            });
        if (language) {
            log_info(PIPELINE_LOG, "[Pipeline] Whisper detected source language: {}", *language);
        } else if (attempts > 1 && !m_context.stop.stop_requested()) {
            log_error(PIPELINE_LOG, "[Pipeline] Whisper model retry still failed: {}", language.error());
            return coded_failure("ERR_PIPELINE_FAILED", "Speech recognition failed, please try again");
        }
        return language;
    }

    void show_recognition() { m_context.show_message("pipeline.subtitle_recognition.running"); }

    std::function<void(int, std::string_view)> reporter()
    {
        return [this](int percent, std::string_view) {
            m_context.report(m_start + std::clamp(percent, 0, 100) * (100 - m_start) / 100);
            m_context.progress.show_step_bar(m_context.step, percent);
        };
    }

    const StepContext& m_context;
    const fs::path &m_audio, &m_subtitles;
    const AsrSettings& m_settings;
    int m_start;
};

}

AsrSettings resolve_asr_settings(const Json& project)
{
    std::string hint = spoken_language(project);
    return {hint.empty() ? "auto" : hint, whisper_model_of(project)};
}

Result<std::string> run_asr_step(const StepContext& context, const fs::path& audio, const fs::path& subtitles,
                                 const AsrSettings& settings, int start)
{
    std::error_code ignored;
    fs::remove(gender_split_map_path(context.project_dir), ignored); // it tells of the earlier lines
    std::string language = TRY(Recognition(context, audio, subtitles, settings, start).run());
    merge_subtitles_after_asr(subtitles, audio);
    if (Result<> moved = begin_lines_with_voices(audio, subtitles, context.stop); !moved)
        log_warn(PIPELINE_LOG, "[Pipeline] Lines begin when the recogniser says: {}", moved.error());
    return language;
}
