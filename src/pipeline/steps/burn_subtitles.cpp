#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "media/probe.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/video_input.h"
#include "projects/project.h"
#include "projects/project_facts.h"
#include "subtitles/ass.h"
#include "subtitles/burn.h"

namespace {

// The corrected ones, else those that were recognised.
Result<fs::path> choose_subtitles(const fs::path& project_dir)
{
    fs::path subtitles;
    for (const char* name : {"original_corrected.srt", "original.srt"}) {
        subtitles = resolve_with_legacy_path(project_dir, srt_dir, name);
        if (!is_missing(subtitles))
            return subtitles;
    }
    return coded_failure("ERR_FILE_NOT_FOUND", "Subtitles not found: {}", subtitles.string());
}

}

Result<> burn_subtitles_step(const StepContext& context)
{
    fs::path video = choose_video_input(context);
    fs::path subtitles = TRY(choose_subtitles(context.project_dir));
    SubtitleStyle style =
        resolve_subtitle_style(context.project.value("subtitle_style", Json())).value_or(SubtitleStyle{});
    std::string position = TRY(
        choose_subtitle_position(context, video, member_or(context.project, "subtitle_position", "bottom")));
    if (auto stored = update_project_fields(context.project_id, {{"subtitle_position", position}}); !stored)
        log_warn(PIPELINE_LOG, "[SubtitleBurn] Failed to write subtitle_position: {}", stored.error());
    style.alignment = position == "top" ? 8 : 2;
    style.language = spoken_language(context.project);
    style.color_transfer = context.film.video->color_transfer;

    fs::path document = srt_dir(context.project_dir) / "subtitles.ass";
    VideoSize size = probe_video_resolution(video).value_or(USUAL_VIDEO_SIZE);
    if (auto drawn = convert_srt_to_ass(subtitles, document, size, style); !drawn)
        return failure("SRT to ASS conversion failed: {}", drawn.error());
    log_info(PIPELINE_LOG, "[SubtitleBurn] Burning {} into {}", subtitles, video);
    return burn_subtitles_task(
        video, document, video_dir(context.project_dir) / "target.mp4",
        [&](int percent, std::string_view) { context.report(percent); }, context.stop);
}
