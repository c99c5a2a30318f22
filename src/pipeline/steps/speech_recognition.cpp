/*
 * Turns a sound file into subtitles, choosing between two recognisers by language. Recognizer
 * tries SenseVoice for the languages it is meant for and as a probe when the language is open, and
 * goes over to Whisper if that fails or hears something else. run_asr_step() loads the sound, lets
 * it be recognised, writes the lines and then refines that same file, so its steps cannot change
 * places.
 */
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

// A tier's name becomes a model, so "standard" gives "small"; any other name is passed on as it
// is.
std::string whisper_model_of(const Json& project)
{
    constexpr std::pair<std::string_view, const char*> TIERS[] = {
        {"fast", "base"}, {"standard", "small"}, {"professional", "large-v3-turbo"}};
    std::string wanted = member_or(project, "whisper_model", "");
    for (auto [tier, model] : TIERS)
        if (wanted == tier)
            return model;
    // The configuration is asked only if the project names nothing, and "base" stands in when both
    // are empty.
    if (wanted.empty())
        wanted = get_config_string("whisper_model");
    return wanted.empty() ? "base" : wanted;
}

// Compares beginnings in lower case, so that codes with a region fit too: "zh-CN" becomes "zh-cn"
// and starts with "zh".
bool is_sensevoice_language(std::string_view hint)
{
    std::string lower = to_lower(hint);
    return std::ranges::any_of(std::to_array<std::string_view>({"zh", "yue", "ja"}),
                               [&](std::string_view language) { return lower.starts_with(language); });
}

// Chooses the engine, and fetches its models.
class Recognizer
{
public:
    Recognizer(const StepContext& context, const Speech& speech, const AsrSettings& settings, int start)
        : m_context(context), m_speech(speech), m_settings(settings), m_start(start)
    {}

    // A hint outside SenseVoice's languages goes straight to Whisper. "auto" and the others try
    // SenseVoice first, but only "auto" has its result judged by the language heard.
    Result<Recognition> run()
    {
        const std::string& hint = m_settings.language_hint;
        const bool probes = hint == "auto";
        if (!probes && !is_sensevoice_language(hint))
            return with_whisper();

        Result<Recognition> heard = with_sensevoice();
        // Asked before the result is looked at: a cancelled recognition may come back as a
        // failure, which would otherwise start Whisper.
        if (m_context.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (!heard) {
            log_warn(PIPELINE_LOG, "[Pipeline] SenseVoice ASR failed: {}, falling back to Whisper",
                     heard.error());
            return with_whisper();
        }
        // Of a language that it was not asked for, SenseVoice only knows these two well.
        if (probes && heard->language != "zh" && heard->language != "ja") {
            log_info(PIPELINE_LOG, "[Pipeline] SenseVoice probe detected {}, falling back to Whisper",
                     heard->language);
            return with_whisper();
        }
        return heard;
    }

private:
    Result<Recognition> with_sensevoice()
    {
        m_context.show_message("pipeline.model.asr");
        return with_model("sense-voice", m_context.stop, [&](const fs::path& folder) -> Result<Recognition> {
            // The detector is optional. If its model cannot be had, recognition runs with an empty
            // path instead of failing.
            std::optional<fs::path> detector;
            if (auto found = ensure_model("silero-vad", m_context.stop))
                detector = *found / "silero_vad.onnx";
            show_recognition();
            auto recognizer = TRY(SenseVoiceRecognizer::create(folder));
            auto heard =
                recognize_with_sensevoice(m_speech, *recognizer, detector, reporter(), m_context.stop);
            // Handed over last, because the move leaves nothing here to recognise with. It is left
            // even if the recognition failed; with_whisper() takes it out again.
            if (read_bool_setting(m_context.project, "enable_emotion_recognition").value_or(false))
                m_context.hand_over.leave(std::move(recognizer)); // for the step that hears feelings
            return heard;
        });
    }

    Result<Recognition> with_whisper()
    {
        // The recogniser taken out is not kept, so it is released before Whisper loads. It may be
        // there from a probe that heard another language.
        m_context.hand_over.take<SenseVoiceRecognizer>(); // two loaded models need much memory
        m_context.show_message("pipeline.model.asr");
        // Counts how often with_model() runs the function, which tells a first failure from a
        // failed retry.
        int attempts = 0;
        auto heard = with_model(
            "whisper-ggml-" + m_settings.whisper_model, m_context.stop, [&](const fs::path& folder) {
                ++attempts;
                show_recognition();
                // Whisper gets the folder above the model's own, with the model's name beside it.
                return recognize_with_whisper(
                    m_speech, {m_settings.language_hint, m_settings.whisper_model, folder.parent_path()},
                    reporter(), m_context.stop);
            });
        // Only a failed retry is turned into the general message. A single failure or a cancelled
        // run keeps its own error.
        if (!heard && attempts > 1 && !m_context.stop.stop_requested()) {
            log_error(PIPELINE_LOG, "[Pipeline] Whisper model retry still failed: {}", heard.error());
            return coded_failure("ERR_PIPELINE_FAILED", "Speech recognition failed, please try again");
        }
        return heard;
    }

    void show_recognition() { m_context.show_message("pipeline.subtitle_recognition.running"); }

    // Squeezes the recognition into what is left of the step: with a start of 20, 50 percent is
    // reported as 20 + 50 * 80 / 100 = 60, and 100 as 100. The step's bar still shows the plain
    // 50. The function holds `this`, so it must not outlive the Recognizer.
    RecognitionProgress reporter()
    {
        return [this](int percent) {
            m_context.report(m_start + percent * (100 - m_start) / 100);
            m_context.progress.show_step_bar(m_context.step, percent);
        };
    }

    // References only: the context, speech and settings must live as long as the Recognizer.
    const StepContext& m_context;
    const Speech& m_speech;
    const AsrSettings& m_settings;
    int m_start;
};

}

// Only a language that was chosen becomes the hint; otherwise the recogniser has to find out.
AsrSettings resolve_asr_settings(const Json& project)
{
    // What an earlier recognition heard may have been a mistake.
    const std::string chosen = chosen_language(project);
    return {chosen.empty() ? "auto" : chosen, whisper_model_of(project)};
}

Result<std::string> run_asr_step(const StepContext& context, const fs::path& audio, const fs::path& subtitles,
                                 const AsrSettings& settings, int start)
{
    std::error_code ignored;
    // Removed before anything can fail, so that no old map is left beside new lines. The error is
    // ignored because there is often no such file.
    fs::remove(gender_split_map_path(context.project_dir), ignored); // it tells of the earlier lines
    const Speech speech = TRY(load_speech(audio, context.stop));
    const Recognition heard = TRY(Recognizer(context, speech, settings, start).run());
    // Has to come before the merging and the moving of beginnings, which both work on the file
    // written here.
    const std::string language = TRY(write_recognition(subtitles, speech, heard, settings.language_hint));
    merge_subtitles_after_asr(subtitles, audio);
    // The subtitles are complete by now, so a failure here only leaves the recogniser's times.
    if (Result<> moved = begin_lines_with_voices(audio, subtitles, context.stop); !moved)
        log_warn(PIPELINE_LOG, "[Pipeline] Lines begin when the recogniser says: {}", moved.error());
    return language;
}
