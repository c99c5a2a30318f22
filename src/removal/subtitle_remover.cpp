#include "removal/subtitle_remover.h"

#include <algorithm>
#include <chrono>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "removal/opencv.h"

namespace {

constexpr float LEAST_MARGIN = 3, MARGIN = 0.1f; // around a box: pixels, part of its height
constexpr double SOFT_EDGE = 3;                  // pixels

cv::Mat mask_of(const std::vector<TextBox>& boxes, cv::Size size)
{
    cv::Mat mask = cv::Mat::zeros(size, CV_8U);
    for (const TextBox& box : boxes) {
        cv::RotatedRect place = box.place;
        const float margin =
            2 * std::max(LEAST_MARGIN, MARGIN * std::min(place.size.width, place.size.height));
        place.size += cv::Size2f(margin, margin);
        cv::Point2f corners[4];
        place.points(corners);
        const std::vector<cv::Point> outline(corners, corners + 4);
        cv::fillConvexPoly(mask, outline, 255);
    }
    return mask;
}

// The edge lies inside the mask, so that nothing beyond it changes.
cv::Mat soften(const cv::Mat& mask)
{
    // What lies at the picture's border has no edge there.
    cv::Mat framed, distance, alpha;
    cv::copyMakeBorder(mask, framed, 1, 1, 1, 1, cv::BORDER_REPLICATE);
    cv::distanceTransform(framed, distance, cv::DIST_L2, 3);
    distance(cv::Rect(1, 1, mask.cols, mask.rows)).convertTo(alpha, CV_8U, 255 / SOFT_EDGE);
    return alpha;
}

}

Result<SubtitleRemover> load_subtitle_remover(const std::filesystem::path& detector,
                                              const std::filesystem::path& inpainter, std::stop_token stop)
{
    if (!path_exists(detector))
        return coded_failure("ERR_FILE_NOT_FOUND", "Detection model not found: {}", detector.string());
    if (!path_exists(inpainter))
        return coded_failure("ERR_FILE_NOT_FOUND", "Inpainting model not found: {}", inpainter.string());
    SubtitleRemover remover;
    remover.detector = TRY(TextDetector::load(detector, stop));
    remover.inpainter = TRY(Inpainter::load(inpainter, stop));
    return remover;
}

Result<RemovedText> remove_subtitles_from_image(const SubtitleRemover& remover, cv::Mat& picture,
                                                float threshold, std::stop_token stop)
{
    SubtitleFrameState state(picture.cols, picture.rows);
    return inpaint_subtitle_frame(remover, state, picture, threshold, std::move(stop));
}

Result<RemovedText> inpaint_subtitle_frame(const SubtitleRemover& remover, SubtitleFrameState& state,
                                           cv::Mat& frame, float threshold, std::stop_token stop)
{
    return with_opencv([&]() -> Result<RemovedText> {
        const auto begun = std::chrono::steady_clock::now();
        const std::vector<TextBox> boxes = TRY(remover.detector->find(frame, threshold, stop));
        state.m_bounds = {};
        if (boxes.empty()) {
            state.m_areas.clear();
        } else {
            const cv::Mat mask = mask_of(boxes, frame.size());
            frame.copyTo(state.m_inpainting);
            TRY(remover.inpainter->paint_over(state.m_inpainting, mask, &state.m_areas, stop));
            state.m_alpha = soften(mask);
            state.m_bounds = cv::boundingRect(mask);
            blend_inpainted_frame(state, frame);
        }
        const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - begun;
        return RemovedText{boxes.size(), elapsed.count()};
    });
}

void blend_inpainted_frame(const SubtitleFrameState& state, cv::Mat& frame)
{
    const cv::Rect& bounds = state.m_bounds;
    for (int y = bounds.y; y < bounds.y + bounds.height; y++) {
        const auto* alpha = state.m_alpha.ptr<std::uint8_t>(y);
        const auto* painted = state.m_inpainting.ptr<cv::Vec3b>(y);
        auto* pixels = frame.ptr<cv::Vec3b>(y);
        for (int x = bounds.x; x < bounds.x + bounds.width; x++)
            for (int channel = 0; alpha[x] > 0 && channel < 3; channel++)
                pixels[x][channel] = static_cast<std::uint8_t>(
                    (painted[x][channel] * alpha[x] + pixels[x][channel] * (255 - alpha[x])) / 255);
    }
}
