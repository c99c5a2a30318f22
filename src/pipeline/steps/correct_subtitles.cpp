#include <algorithm>

#include "account/auth.h"
#include "base/error_text.h"
#include "base/log.h"
#include "base/text.h"
#include "pipeline/log.h"
#include "pipeline/steps/correct_subtitles.h"
#include "pipeline/steps/steps.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "translation/srt_correction.h"

std::string_view detect_subtitle_language(std::span<const SrtCue> cues)
{
    std::string text;
    for (const SrtCue& cue : cues.first(std::min<std::size_t>(cues.size(), 20)))
        text += (text.empty() ? "" : " ") + cue.text;
    std::u32string characters = to_code_points(text);
    // The share of characters from `first` to `last`.
    auto share = [&](char32_t first, char32_t last) {
        auto count = std::ranges::count_if(characters, [&](char32_t c) { return c >= first && c <= last; });
        return static_cast<double>(count) / static_cast<double>(std::max<std::size_t>(characters.size(), 1));
    };
    if (share(U'\u3040', U'\u30FF') > 0.1)
        return "ja";
    if (share(U'\uAC00', U'\uD7AF') > 0.1)
        return "ko";
    if (share(U'\u4E00', U'\u9FFF') > 0.3)
        return "zh";
    return "en";
}

namespace {

// srt/original.srt as `corrected`, which may be that very file.
Result<> correct_lines(const StepContext& context, const fs::path& corrected_file)
{
    fs::path original = srt_dir(context.project_dir) / "original.srt";
    std::vector<SrtCue> cues = TRY(read_srt_file(original));
    if (cues.empty()) {
        log_warn(PIPELINE_LOG, "[SubtitleBurn] Original SRT is empty, skipping correction");
        return {};
    }
    std::string language = spoken_language(context.project);
    if (language.empty())
        language = detect_subtitle_language(cues);
    log_info(PIPELINE_LOG, "[SubtitleBurn] Correction input: {} subtitles from {}, language {}", cues.size(),
             original, language);

    std::vector<std::string> texts;
    for (const SrtCue& cue : cues)
        texts.push_back(cue.text);
    auto progress = [&](std::size_t done, std::size_t total) {
        context.report(static_cast<int>(done * 100 / total));
    };
    CorrectedTexts corrected =
        TRY(correct_subtitle_texts(new_translation_client(), texts, language, progress, context.stop));
    // Without a file the next run tries again.
    const auto spoken = static_cast<std::size_t>(std::ranges::count_if(texts, has_words));
    if (spoken > 0 && corrected.fallback_count == spoken)
        return coded_failure("ERR_CORRECTION_FAILED", "Subtitle correction failed");
    if (corrected.fallback_count > 0)
        context.tell(LINES_LEFT_OUT);

    for (std::size_t i = 0; i < cues.size(); ++i)
        cues[i].text = corrected.texts[i];
    return write_srt_file(corrected_file, cues);
}

}

Result<> correct_subtitles_step(const StepContext& context)
{
    return correct_lines(context, srt_dir(context.project_dir) / "original_corrected.srt");
}

Result<> correct_remix_lines(const StepContext& context)
{
    const bool is_wanted = read_bool_setting(context.project, "enable_srt_correction").value_or(true);
    if (is_wanted && load_auth_token()) { // else they stay as they were heard
        context.show_message("pipeline.subtitle_correction.running");
        Result<> corrected = correct_lines(context, srt_dir(context.project_dir) / "original.srt");
        if (context.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (!corrected) {
            log_warn(PIPELINE_LOG, "[Pipeline] The lines stay as recognised: {}", corrected.error());
            context.tell({"pipeline.subtitle_correction.failed_fallback"});
        }
    }
    return update_project_fields(context.project_id, {{LINES_CORRECTED, true}});
}
