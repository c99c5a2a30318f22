// Whole films without their burned-in subtitles or a watermark, frame by frame.
#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>

#include "media/frames.h"
#include "media/probe.h"
#include "removal/subtitle_remover.h"

struct FilmJob {
    std::filesystem::path film, output; // an earlier output is replaced by a complete one only
    VideoStream video;                  // as probed
    std::stop_token stop;
    FrameProgress progress;
};

struct SubtitleSearch {
    float threshold = 0.2f;
    std::uint32_t interval = 3; // frames from one search to the next, up to 10
};
Result<> remove_subtitles_from_film(const FilmJob& job, const SubtitleRemover& remover,
                                    const SubtitleSearch& search);

// Paints over, in every frame, the pixels whose mask is not 0. The mask has the film's size.
Result<> paint_over_film(const FilmJob& job, Inpainter& inpainter, const cv::Mat& mask);

// A frame that fails stays as it was; a film of which much failed is no result.
class FrameInferPolicy
{
public:
    explicit FrameInferPolicy(std::string_view label) : m_label(label) {}

    void record_success();
    // Fails when it is time to give up.
    Result<> record_frame_failure(std::uint64_t frame, const ErrorText& error);
    Result<> finish_frame_policy() const;

private:
    std::string m_label;
    std::uint64_t m_attempts = 0, m_failures = 0, m_streak = 0;
};
