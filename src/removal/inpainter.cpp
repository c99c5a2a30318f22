#include "removal/inpainter.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "models/onnx_util.h"
#include "removal/opencv.h"

namespace {

constexpr int THREADS = 4;
constexpr int LEAST_MARGIN = 32;
constexpr double STILL_BELOW = 1; // grey levels on average

// The masked areas; those whose surroundings touch are one.
std::vector<cv::Rect> masked_groups(const cv::Mat& mask)
{
    std::vector<std::vector<cv::Point>> outlines;
    cv::findContours(mask, outlines, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
    std::vector<cv::Rect> areas;
    for (const auto& outline : outlines)
        areas.push_back(cv::boundingRect(outline));
    return joined_neighbours(
        areas, [](const cv::Rect& area) { return grown(area, std::max(LEAST_MARGIN, area.height)); });
}

// One run of the model: the part that is painted, and the place that it sees for that.
struct Piece {
    cv::Rect part, place;
};

// As large as the model's own picture, so that a long line keeps all detail; only what is too high for that
// is scaled down. Each piece sees how the one before ended.
std::vector<Piece> pieces_of(const cv::Rect& group, int model_side, cv::Size picture)
{
    const bool is_lying = group.width >= group.height;
    const auto [height, length] = std::minmax(group.width, group.height);
    const int side = std::max(model_side, 2 * height), longest_part = side * 7 / 8;
    const int count = (length + longest_part - 1) / longest_part;
    std::vector<Piece> pieces;
    for (int i = 0; i < count; i++) {
        const int begin = length * i / count, end = length * (i + 1) / count;
        const cv::Rect part = is_lying ? cv::Rect(group.x + begin, group.y, end - begin, group.height)
                                       : cv::Rect(group.x, group.y + begin, group.width, end - begin);
        cv::Rect place(0, 0, std::min(side, picture.width), std::min(side, picture.height));
        place.x = std::clamp(part.x + (part.width - place.width) / 2, 0, picture.width - place.width);
        place.y = std::clamp(part.y + (part.height - place.height) / 2, 0, picture.height - place.height);
        pieces.push_back({part, place});
    }
    return pieces;
}

// Painted before, and nothing around it has moved since.
const PaintedArea* find_still(const PaintedAreas& remembered, const cv::Mat& picture, const cv::Mat& mask,
                              const cv::Rect& part)
{
    for (const PaintedArea& area : remembered) {
        if ((area.place & part) != part)
            continue;
        cv::Mat uncovered = mask(area.place) & ~area.mask;
        if (cv::countNonZero(uncovered(part - area.place.tl())) > 0)
            continue;
        cv::Mat difference;
        cv::absdiff(picture(area.place), area.before, difference);
        const cv::Scalar mean = cv::mean(difference, ~area.mask);
        if (std::max({mean[0], mean[1], mean[2]}) < STILL_BELOW)
            return &area;
    }
    return nullptr;
}

std::vector<float> picture_values(const cv::Mat& crop, cv::Size size)
{
    cv::Mat scaled;
    cv::resize(crop, scaled, size, 0, 0, cv::INTER_AREA);
    cv::Mat planes[3];
    cv::split(scaled, planes);
    std::vector<float> values(scaled.total() * 3);
    for (int channel = 0; channel < 3; channel++) {
        cv::Mat plane(size, CV_32F, values.data() + scaled.total() * channel);
        planes[2 - channel].convertTo(plane, CV_32F, 1.0 / 255); // red first
    }
    return values;
}

// A pixel counts as masked when the mask touches it at all.
std::vector<float> mask_values(const cv::Mat& mask, cv::Size size)
{
    cv::Mat touched;
    mask.convertTo(touched, CV_32F);
    cv::resize(touched, touched, size, 0, 0, cv::INTER_AREA);
    std::vector<float> values(touched.total());
    std::transform(touched.begin<float>(), touched.end<float>(), values.begin(),
                   [](float share) { return share > 0 ? 1.0f : 0.0f; });
    return values;
}

}

Result<std::shared_ptr<Inpainter>> Inpainter::load(const std::filesystem::path& model, std::stop_token stop)
{
    auto session =
        TRY(create_cuda_session(model, THREADS, "Inpainter", std::move(stop), Arena::Off, Waiting::Sleep));
    const auto& inputs = session->inputs();
    auto takes = [&](std::size_t input, std::int64_t channels) {
        const Shape& shape = inputs[input].shape;
        return shape.size() == 4 && shape[1] == channels && shape[2] > 0 && shape[3] > 0;
    };
    if (inputs.size() == 2 && !session->outputs().empty())
        for (std::size_t picture : {0, 1})
            if (takes(picture, 3) && takes(1 - picture, 1)) {
                const Shape& shape = inputs[picture].shape;
                cv::Size size(static_cast<int>(shape[3]), static_cast<int>(shape[2]));
                return std::make_shared<Inpainter>(std::move(session), picture, size);
            }
    return failure(ErrorKind::UnusableModel, "{} paints over no pictures", model.string());
}

Result<cv::Mat> Inpainter::repaint(const cv::Mat& crop, const cv::Mat& mask, std::stop_token stop)
{
    const std::vector<float> picture = picture_values(crop, m_size), masked = mask_values(mask, m_size);
    const auto& inputs = m_session->inputs();
    std::unique_lock lock(m_lock);
    std::vector<Tensor> outputs = TRY(m_session->run(
        {{inputs[m_picture_input].name, Tensor::borrow<float>({1, 3, m_size.height, m_size.width}, picture)},
         {inputs[1 - m_picture_input].name,
          Tensor::borrow<float>({1, 1, m_size.height, m_size.width}, masked)}},
        {}, std::move(stop)));
    lock.unlock();
    const Tensor& output = outputs[0];
    if (output.type() != TensorType::Float32 || output.shape() != Shape{1, 3, m_size.height, m_size.width})
        return failure("The inpainter answered the shape ({})", fmt::join(output.shape(), ", "));
    cv::Mat planes[3];
    for (int channel = 0; channel < 3; channel++) {
        const float* values =
            output.values<float>().data() + static_cast<std::ptrdiff_t>(m_size.area()) * channel;
        cv::Mat(m_size, CV_32F, const_cast<float*>(values)).convertTo(planes[2 - channel], CV_8U);
    }
    cv::Mat painted;
    cv::merge(planes, 3, painted);
    cv::resize(painted, painted, crop.size(), 0, 0, cv::INTER_LINEAR);
    return painted;
}

Result<> Inpainter::paint_over(cv::Mat& picture, const cv::Mat& mask, PaintedAreas* remembered,
                               std::stop_token stop)
{
    return with_opencv([&]() -> Result<> {
        PaintedAreas painted;
        cv::Mat left = mask.clone(); // of other groups nearby the model sees nothing either
        for (const cv::Rect& group : masked_groups(mask))
            for (const auto& [part, place] : pieces_of(group, m_size.width, picture.size())) {
                if (const PaintedArea* still =
                        remembered ? find_still(*remembered, picture, left, part) : nullptr) {
                    painted.push_back(*still);
                } else {
                    cv::Mat after = TRY(repaint(picture(place), left(place), stop));
                    painted.push_back({place, picture(place).clone(), left(place).clone(), after});
                }
                const PaintedArea& area = painted.back();
                area.after(part - area.place.tl()).copyTo(picture(part), left(part));
                left(part) = 0;
            }
        if (remembered)
            *remembered = std::move(painted);
        return {};
    });
}
