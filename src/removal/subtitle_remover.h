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

struct FoundText {
    std::size_t boxes = 0;
    cv::Mat mask;                      // 255 at the text and a little around it, else 0
    std::vector<cv::Rect> backgrounds; // the boxes that it stands on, if any, with their soft edges
};
// `threshold`: how sure the detector must be, 0 to 1.
Result<FoundText> find_text(const SubtitleRemover& remover, const cv::Mat& picture, float threshold,
                            std::stop_token stop = {});

// What covers the text of one picture, and of those that look like it.
struct TextCover {
    cv::Rect place;
    cv::Mat painting, alpha; // of that size; alpha says how much of the painting shows, 0 to 255

    void lay_over(cv::Mat& picture) const;
};
// `remembered` as for Inpainter::paint_over.
Result<TextCover> cover_text(const SubtitleRemover& remover, const cv::Mat& picture, const cv::Mat& mask,
                             PaintedAreas* remembered = nullptr, std::stop_token stop = {});

// Changes `picture` (blue, green, red) in place; gives how many boxes of text it had. None: it is unchanged.
Result<std::size_t> remove_subtitles_from_image(const SubtitleRemover& remover, cv::Mat& picture,
                                                float threshold, std::stop_token stop = {});
