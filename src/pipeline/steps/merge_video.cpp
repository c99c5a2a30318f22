// The last step of a dub: its sound under the film's pictures, and subtitles on them.
#include <cmath>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "media/audio.h"
#include "media/mux.h"
#include "pipeline/dubbed_subtitles.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/video_input.h"
#include "projects/project_facts.h"
#include "subtitles/ass.h"
#include "subtitles/burn.h"

namespace {

constexpr double USUAL_VOICE_LUFS = -16; // what the synthesis aims at
constexpr double SILENT_LUFS = -60;
constexpr double MOST_GAIN_DB = 12;
constexpr double LEAST_GAIN_DB = 0.5;

// ---- Sound ----

bool has_dub(const Json& project)
{
    return read_bool_setting(project, "enable_tts").value_or(true);
}

fs::path voice_file(const StepContext& context, std::string_view name)
{
    return resolve_with_legacy_path(context.project_dir, voice_dir, name);
}

// How much louder the dub is than the voices that it replaces. The user's own "Voice Volume" is no part of
// that: who makes the voice louder wants it louder than the background.
Result<double> level_change(const StepContext& context, const fs::path& vocals, const fs::path& dub)
{
    Result<double> voice = measure_loudness(dub, context.stop);
    if (!voice)
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Source mix balance: voice track LUFS measurement failed ({}), assuming -16 LUFS "
                 "baseline",
                 voice.error());
    double source = TRY(measure_loudness(vocals, context.stop));
    if (source < SILENT_LUFS)
        return failure("source vocals near-silent ({:.1f} LUFS)", source);
    int volume = std::clamp(member_or(context.project, "volume_adjustment", 0), -99, 1000);
    double own_gain = voice ? 20 * std::log10(1 + volume / 100.0) : 0;
    return std::clamp(voice.value_or(USUAL_VOICE_LUFS) - own_gain - source, -MOST_GAIN_DB, MOST_GAIN_DB);
}

// The background, as loud beside the dub as it was beside the old voices.
fs::path balance_source_mix(const StepContext& context, const fs::path& background, const fs::path& dub)
{
    fs::path vocals = voice_file(context, "vocals.wav");
    if (!path_exists(vocals)) {
        log_warn(PIPELINE_LOG, "[Pipeline] Source mix balance: vocals.wav or target.wav not found, skipping "
                               "background compensation");
        return background;
    }
    Result<double> gain = level_change(context, vocals, dub);
    if (!gain) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Source mix balance: LUFS measurement failed: {}, skipping compensation",
                 gain.error());
        return background;
    }
    if (std::abs(*gain) < LEAST_GAIN_DB) {
        log_info(PIPELINE_LOG,
                 "[Pipeline] Source mix balance: background already matched ({:+.1f} dB), no adjustment",
                 *gain);
        return background;
    }
    fs::path balanced = voice_dir(context.project_dir) / "background_balance_adjusted.wav";
    if (auto adjusted = adjust_wav_gain(background, *gain, balanced, context.stop); !adjusted) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] Source mix balance: background gain adjustment failed: {}, using unadjusted "
                 "background",
                 adjusted.error());
        return background;
    }
    log_info(PIPELINE_LOG, "[Pipeline] Source mix balance: background gain {:+.1f} dB", *gain);
    return balanced;
}

Result<FinalMix> choose_tracks(const StepContext& context)
{
    FinalMix mix{.source_video = choose_video_input(context),
                 .output_video = video_dir(context.project_dir) / "target.mp4"};
    if (!has_dub(context.project)) {
        log_info(PIPELINE_LOG, "[Pipeline] TTS disabled, using original audio");
        mix.target_audio = TRY(find_sound(context, {"original.wav"})); // with its background
        mix.language = spoken_language(context.project);
        return mix;
    }
    mix.language = target_language(context.project);
    mix.target_audio = voice_file(context, "target.wav");
    if (!path_exists(mix.target_audio))
        return coded_failure("ERR_FILE_NOT_FOUND", "TTS enabled but target.wav not found");
    fs::path background = voice_file(context, "background.wav");
    if (is_missing(background)) {
        log_warn(PIPELINE_LOG, "[Pipeline] background.wav not found, mixing without a background stem");
        return mix;
    }
    log_info(PIPELINE_LOG, "[Pipeline] Using background audio from vocal separation");
    if (context.project.value("preserve_source_mix", Json()) == true)
        background = balance_source_mix(context, background, mix.target_audio);
    mix.background_audio = background;
    return mix;
}

// ---- Subtitles ----

enum SubtitleBurnMode { None = 0, Target = 1, Source = 2, Bilingual = 3 }; // as the record numbers them

int subtitle_mode(const Json& project)
{
    std::string word = member_or(project, "subtitle_lang", "");
    int mode = member_or(project, "subtitle_mode", 0);
    for (auto [name, meaning] :
         {std::pair{"bilingual", Bilingual}, std::pair{"both", Bilingual}, std::pair{"source", Source},
          std::pair{"target", Target}, std::pair{"none", None}})
        if (word == name)
            mode = meaning;
    log_info(PIPELINE_LOG, "[Pipeline] Subtitle burn-in mode: {} (subtitle_lang={})", mode, word);
    return mode;
}

SubtitleStyle subtitle_style(const Json& project)
{
    SubtitleStyle style =
        resolve_subtitle_style(project.value("subtitle_style", Json())).value_or(SubtitleStyle{});
    for (const char* member : {"subtitle_position", "subtitle_position_mode"}) { // what the user said counts
        std::string position = member_or(project, member, "");
        if (position == "top" || position == "bottom")
            style.alignment = position == "top" ? 8 : 2;
    }
    return style;
}

Result<> draw_subtitles(const StepContext& context, int mode, const fs::path& document)
{
    SubtitleStyle style = subtitle_style(context.project);
    // Where no step of its own has looked for the place.
    if (project_type_of(context.project) == ProjectType::VideoDub) {
        const std::string position =
            TRY(choose_subtitle_position(context, choose_video_input(context), "bottom"));
        style.alignment = position == "top" ? 8 : 2;
    }
    VideoSize size = context.film.video->shown_size();
    if (size.width <= 0 || size.height <= 0)
        size = USUAL_VIDEO_SIZE;
    fs::path original = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt");
    style.color_transfer = context.film.video->color_transfer;
    style.source_language = spoken_language(context.project);
    style.language = mode == Source ? style.source_language : target_language(context.project);
    if (mode == Source)
        return convert_srt_to_ass(original, document, size, style);
    std::vector<SrtCue> target = TRY(pick_burn_subtitles(context.project_dir, has_dub(context.project)));
    if (mode != Bilingual)
        return convert_srt_to_ass(target, document, size, style);
    std::vector<SrtCue> source = TRY(read_srt_file(original));
    bool source_top = member_or(context.project, "subtitle_order", "") == "source_top";
    return convert_bilingual_srt_to_ass(source, target,
                                        source_top ? LanguageOrder::SourceTop : LanguageOrder::TargetTop,
                                        style, size, document);
}

// Reports a part of the step's work as percent `from` to `to` of the whole step.
MediaProgress part_of_step(const StepContext& context, int from, int to)
{
    return [&context, from, to](int percent, std::string_view) {
        context.report(from + percent * (to - from) / 100);
    };
}

}

Result<> run_video_merge_step(const StepContext& context)
{
    FinalMix mix = TRY(choose_tracks(context));
    const int mode = subtitle_mode(context.project);
    const fs::path document = srt_dir(context.project_dir) / "subtitles.ass";
    if (mode <= None)
        return mux_final_video(mix, part_of_step(context, 0, 70), context.stop);
    TRY(draw_subtitles(context, mode, document));
    // The old film stays until the new one is whole.
    const fs::path film = std::exchange(mix.output_video, temp_sibling_mp4_path(mix.output_video));
    StagingGuard without_subtitles(mix.output_video);
    mix.is_drawn_on_next = true;
    TRY(mux_final_video(mix, part_of_step(context, 0, 30), context.stop));
    return burn_subtitles_task(mix.output_video, document, film, part_of_step(context, 30, 70), context.stop);
}
