#include "removal/film_removal.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_remove";
constexpr std::uint64_t LONGEST_STREAK = 10, FRAMES_PER_LOG_LINE = 25;

using FrameChange = std::function<Result<>(cv::Mat& frame, std::uint64_t number, FrameInferPolicy& policy)>;

// The old output stays until it is known that enough of the new one succeeded.
Result<> change_film(const FilmJob& job, std::string_view label, const FrameChange& change)
{
    const auto& [film, output, video, stop, progress] = job;
    FrameInferPolicy policy(label);
    StagingGuard staged(staging_path_beside(output, "mp4"));
    std::uint64_t number = 0;
    TRY(process_video_frames(
        film, staged.path(), video.width, video.height, video.fps, stop,
        [&](std::span<std::uint8_t> bgr) {
            cv::Mat frame(video.height, video.width, CV_8UC3, bgr.data());
            return change(frame, number++, policy);
        },
        progress));
    TRY(policy.finish_frame_policy());
    return rename_into_place(staged.path(), output);
}

}

Result<> remove_subtitles_from_film(const FilmJob& job, const SubtitleRemover& remover,
                                    const SubtitleSearch& search)
{
    SubtitleFrameState state(job.video.width, job.video.height);
    const std::uint32_t interval = std::max(search.interval, 1u);
    return change_film(
        job, "SubtitleRemove",
        [&](cv::Mat& frame, std::uint64_t number, FrameInferPolicy& policy) -> Result<> {
            if (number % interval != 0) {
                blend_inpainted_frame(state, frame);
                return {};
            }
            auto removed = inpaint_subtitle_frame(remover, state, frame, search.threshold, job.stop);
            if (!removed)
                return policy.record_frame_failure(number, removed.error());
            policy.record_success();
            if (number % FRAMES_PER_LOG_LINE == 0)
                log_info(LOG, "[SubtitleRemove] Frame {}: removed={}, bboxes={}, elapsed={:.1f}ms", number,
                         removed->boxes > 0, removed->boxes, removed->elapsed_ms);
            return {};
        });
}

Result<> paint_over_film(const FilmJob& job, Inpainter& inpainter, const cv::Mat& mask)
{
    PaintedAreas areas;
    return change_film(job, "WatermarkRemove",
                       [&](cv::Mat& frame, std::uint64_t number, FrameInferPolicy& policy) -> Result<> {
                           Result<> painted = inpainter.paint_over(frame, mask, &areas, job.stop);
                           if (!painted)
                               return policy.record_frame_failure(number, painted.error());
                           policy.record_success();
                           return {};
                       });
}

void FrameInferPolicy::record_success()
{
    m_attempts++;
    m_streak = 0;
}

Result<> FrameInferPolicy::record_frame_failure(std::uint64_t frame, const ErrorText& error)
{
    m_attempts++;
    m_failures++;
    log_warn(LOG, "[{}] Frame {} stays as it was: {}", m_label, frame, error);
    if (++m_streak < LONGEST_STREAK)
        return {};
    return coded_failure("ERR_PIPELINE_FAILED",
                         "{}: {} inference frames failed in a row, last at frame {}: {}", m_label, m_streak,
                         frame, error);
}

Result<> FrameInferPolicy::finish_frame_policy() const
{
    if (m_failures * 5 <= m_attempts)
        return {};
    return coded_failure("ERR_PIPELINE_FAILED", "{}: {} of {} inference frames failed", m_label, m_failures,
                         m_attempts);
}
