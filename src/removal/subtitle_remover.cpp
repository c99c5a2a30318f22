#include "removal/subtitle_remover.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "base/error_text.h"
#include "base/files.h"
#include "removal/opencv.h"
#include "removal/subtitle_box.h"

namespace {

constexpr float LEAST_MARGIN = 3, MARGIN = 0.1f; // around a box: pixels, part of its height
constexpr int SOFT_EDGE = 3;                     // pixels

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

std::vector<cv::Rect> backgrounds_of(const std::vector<TextBox>& boxes, const cv::Mat& picture)
{
    const cv::Rect all({}, picture.size());
    std::vector<cv::Rect> lines;
    for (const TextBox& box : boxes)
        if (const cv::Rect line = box.place.boundingRect() & all; !line.empty())
            lines.push_back(line);
    std::vector<cv::Rect> backgrounds = subtitle_boxes(picture, lines);
    for (cv::Rect& background : backgrounds)
        background = grown(background, SOFT_EDGE) & all;
    return backgrounds;
}

// The edge lies inside the mask, so that nothing beyond it changes.
cv::Mat soften(const cv::Mat& mask)
{
    // What lies at the picture's border has no edge there.
    cv::Mat framed, distance, alpha;
    cv::copyMakeBorder(mask, framed, 1, 1, 1, 1, cv::BORDER_REPLICATE);
    cv::distanceTransform(framed, distance, cv::DIST_L2, 3);
    distance(cv::Rect(1, 1, mask.cols, mask.rows)).convertTo(alpha, CV_8U, 255.0 / SOFT_EDGE);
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

Result<FoundText> find_text(const SubtitleRemover& remover, const cv::Mat& picture, float threshold,
                            std::stop_token stop)
{
    return with_opencv([&]() -> Result<FoundText> {
        const std::vector<TextBox> boxes = TRY(remover.detector->find(picture, threshold, std::move(stop)));
        return FoundText{boxes.size(), mask_of(boxes, picture.size()), backgrounds_of(boxes, picture)};
    });
}

Result<TextCover> cover_text(const SubtitleRemover& remover, const cv::Mat& picture, const cv::Mat& mask,
                             PaintedAreas* remembered, std::stop_token stop)
{
    return with_opencv([&]() -> Result<TextCover> {
        cv::Mat painting = picture.clone();
        TRY(remover.inpainter->paint_over(painting, mask, remembered, std::move(stop)));
        cv::Rect place = cv::boundingRect(mask);
        place =
            (place + cv::Size(2, 2) - cv::Point(1, 1)) & cv::Rect({}, mask.size()); // where the edge begins
        return TextCover{place, painting(place).clone(), soften(mask(place))};
    });
}

void TextCover::lay_over(cv::Mat& picture) const
{
    for (int y = 0; y < place.height; y++) {
        const auto* share = alpha.ptr<std::uint8_t>(y);
        const auto* painted = painting.ptr<cv::Vec3b>(y);
        auto* pixels = picture.ptr<cv::Vec3b>(place.y + y) + place.x;
        for (int x = 0; x < place.width; x++)
            for (int channel = 0; share[x] > 0 && channel < 3; channel++)
                pixels[x][channel] = static_cast<std::uint8_t>(
                    (painted[x][channel] * share[x] + pixels[x][channel] * (255 - share[x])) / 255);
    }
}

Result<std::size_t> remove_subtitles_from_image(const SubtitleRemover& remover, cv::Mat& picture,
                                                float threshold, std::stop_token stop)
{
    FoundText text = TRY(find_text(remover, picture, threshold, stop));
    for (const cv::Rect& background : text.backgrounds)
        text.mask(background) = 255;
    if (text.boxes > 0)
        TRY(cover_text(remover, picture, text.mask, nullptr, stop)).lay_over(picture);
    return text.boxes;
}
