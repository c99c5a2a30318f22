#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "media/frames.h"
#include "pipeline/cached_sessions.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "projects/project_facts.h"
#include "removal/film_removal.h"
#include "removal/removal_models.h"

namespace {

void report_subtitle_remove_progress(const StepContext& context, std::uint64_t written, std::uint64_t total)
{
    context.report(
        total == 0 ? 0 : saturate<int>(100.0 * static_cast<double>(written) / static_cast<double>(total)));
    context.show_message("pipeline.subtitle_remove.frames", {std::to_string(written), std::to_string(total)});
}

// The first run of a model is slow and may fail: better before the film is touched.
Result<> warm_up(const SubtitleRemover& remover)
{
    cv::Mat grey(480, 640, CV_8UC3, cv::Scalar::all(128));
    TRY(remove_subtitles_from_image(remover, grey, 0.3f));
    log_info(PIPELINE_LOG, "[SubtitleRemover] Warm-up complete");
    return {};
}

Result<> remove_subtitles(const StepContext& context, const fs::path& output)
{
    const VideoStream& video = *context.film.video;
    log_info(PIPELINE_LOG, "[SubtitleRemove] Video: {}x{}, {:.2f} fps, {:.1f}s", video.width, video.height,
             video.fps, context.film.duration.value_or(0));
    TRY(check_video_process_memory(
        "remove burned-in subtitles",
        "turn subtitle removal off or use a smaller file, then close other applications and retry",
        video.width, video.height));
    const SubtitleRemover remover = TRY(load_removal_models("Subtitle removal", context.stop));
    TRY(warm_up(remover));
    (void)make_folder(output.parent_path()); // writing the film tells it better
    return remove_subtitles_from_film({context.video, output, video, context.stop,
                                       [&](std::uint64_t written, std::uint64_t total) {
                                           report_subtitle_remove_progress(context, written, total);
                                       }},
                                      remover, {});
}

}

Result<> run_subtitle_remove_step(const StepContext& context)
{
    log_info(PIPELINE_LOG, "[SubtitleRemove] Starting subtitle removal for video: {}", context.video);
    release_removal_tool_sessions();
    const fs::path output = video_dir(context.project_dir) / "cleaned.mp4";
    Result<> removed = remove_subtitles(context, output);
    if (!removed && context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (removed)
        log_info(PIPELINE_LOG, "[SubtitleRemove] Done: {}", output);
    return removed;
}
