// Finds the subtitles burned into a picture and paints them over.
#pragma once

#include <filesystem>
#include <memory>
#include <stop_token>

#include <opencv2/core.hpp>

#include "removal/inpainter.h"
#include "removal/text_detector.h"

struct SubtitleRemover {
    std::shared_ptr<TextDetector> detector;
    std::shared_ptr<Inpainter> inpainter;
};
Result<SubtitleRemover> load_subtitle_remover(const std::filesystem::path& detector,
                                              const std::filesystem::path& inpainter,
                                              std::stop_token stop = {});

struct RemovedText {
    std::size_t boxes = 0; // 0: the picture is unchanged
    double elapsed_ms = 0;
};

// Changes `picture` (blue, green, red) in place. `threshold`: how sure a pixel is text, 0 to 1.
Result<RemovedText> remove_subtitles_from_image(const SubtitleRemover& remover, cv::Mat& picture,
                                                float threshold, std::stop_token stop = {});

// What the frames between two searches take from the last one.
class SubtitleFrameState
{
public:
    SubtitleFrameState(int width, int height) : m_alpha(cv::Mat::zeros(height, width, CV_8U)) {}

private:
    friend Result<RemovedText> inpaint_subtitle_frame(const SubtitleRemover&, SubtitleFrameState&, cv::Mat&,
                                                      float, std::stop_token);
    friend void blend_inpainted_frame(const SubtitleFrameState&, cv::Mat&);
    cv::Mat m_inpainting;
    cv::Mat m_alpha;   // how much of the inpainting shows, 0 to 255
    cv::Rect m_bounds; // of what is not 0 in m_alpha
    PaintedAreas m_areas;
};
Result<RemovedText> inpaint_subtitle_frame(const SubtitleRemover& remover, SubtitleFrameState& state,
                                           cv::Mat& frame, float threshold, std::stop_token stop = {});
// Leaves the frame alone when the last search found no text.
void blend_inpainted_frame(const SubtitleFrameState& state, cv::Mat& frame);
