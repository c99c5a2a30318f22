#include "removal/text_detector.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "models/onnx_util.h"
#include "removal/opencv.h"

namespace {

constexpr int THREADS = 4;
constexpr int LONG_SIDE = 960, SIZE_STEP = 32; // of the picture that the model sees
constexpr double MOST_ENLARGED = 2;
constexpr double MEAN[] = {0.485, 0.456, 0.406}, DEVIATION[] = {0.229, 0.224, 0.225};
constexpr std::size_t MOST_BOXES = 1000;
constexpr float TEXT = 0.2f; // what a pixel of text has at least
constexpr float SHORTEST_SIDE = 3;
// The model marks only the core of a line.
constexpr float GROWTH = 2;
// Nothing as high as this is a subtitle; flowers and grass are.
constexpr float HIGHEST_LINE = 0.2f; // of the picture's shorter side
constexpr float HIGH_LINE = 0.15f;   // some leaves and drops are; the model is less sure of them

cv::Size size_for_model(const cv::Mat& picture, const Shape& input)
{
    double scale = std::min<double>(LONG_SIDE, MOST_ENLARGED * std::max(picture.cols, picture.rows)) /
                   std::max(picture.cols, picture.rows);
    auto side = [&](int length, std::int64_t fixed) {
        if (fixed > 0)
            return static_cast<int>(fixed);
        return std::max(SIZE_STEP, static_cast<int>(std::lround(length * scale / SIZE_STEP)) * SIZE_STEP);
    };
    return {side(picture.cols, input[3]), side(picture.rows, input[2])};
}

// Planes of blue, green and red.
std::vector<float> model_values(const cv::Mat& picture, cv::Size size)
{
    cv::Mat scaled;
    cv::resize(picture, scaled, size, 0, 0, cv::INTER_LINEAR);
    cv::Mat planes[3];
    cv::split(scaled, planes);
    std::vector<float> values(scaled.total() * 3);
    for (int channel = 0; channel < 3; channel++) {
        cv::Mat plane(size, CV_32F, values.data() + scaled.total() * channel);
        planes[channel].convertTo(plane, CV_32F, 1 / (255 * DEVIATION[channel]),
                                  -MEAN[channel] / DEVIATION[channel]);
    }
    return values;
}

// Of an area's own pixels: a line in two sizes or a curved one does not fill its box.
float mean_inside(const cv::Mat& probability, const std::vector<cv::Point>& outline)
{
    const cv::Rect bounds = cv::boundingRect(outline);
    cv::Mat inside = cv::Mat::zeros(bounds.size(), CV_8U);
    cv::fillPoly(inside, outline, 255, cv::LINE_8, 0, -bounds.tl());
    return static_cast<float>(cv::mean(probability(bounds), inside & (probability(bounds) > TEXT))[0]);
}

// At the usual threshold of 0.2, 0.95 keeps all plain lines and little else, 0.98 all high ones.
float least_confidence(float threshold, bool is_high)
{
    return 1 - (is_high ? 0.004f : 0.01f) / std::max(threshold, 0.01f);
}

// The model's picture may be stretched a little in one direction.
cv::RotatedRect scale_box(const cv::RotatedRect& box, float x, float y)
{
    std::vector<cv::Point2f> corners(4);
    box.points(corners.data());
    for (cv::Point2f& corner : corners)
        corner = {corner.x * x, corner.y * y};
    return cv::minAreaRect(corners);
}

float short_side(const cv::RotatedRect& box)
{
    return std::min(box.size.width, box.size.height);
}

std::vector<TextBox> boxes_in(const cv::Mat& probability, float threshold, cv::Size picture)
{
    cv::Mat text = probability > TEXT;
    std::vector<std::vector<cv::Point>> outlines;
    cv::findContours(text, outlines, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
    std::vector<TextBox> boxes;
    const auto side = static_cast<float>(std::min(picture.width, picture.height));
    for (const auto& outline : outlines) {
        cv::RotatedRect box = cv::minAreaRect(outline);
        if (short_side(box) < SHORTEST_SIDE)
            continue;
        const float grown = GROWTH * box.size.area() / (box.size.width + box.size.height);
        box.size += cv::Size2f(grown, grown);
        box = scale_box(box, static_cast<float>(picture.width) / static_cast<float>(probability.cols),
                        static_cast<float>(picture.height) / static_cast<float>(probability.rows));
        const float height = short_side(box) / side, confidence = mean_inside(probability, outline);
        if (height <= HIGHEST_LINE && confidence >= least_confidence(threshold, height > HIGH_LINE))
            boxes.push_back({box, std::min(confidence, 1.0f)});
        if (boxes.size() == MOST_BOXES)
            break;
    }
    return boxes;
}

}

Result<std::shared_ptr<TextDetector>> TextDetector::load(const std::filesystem::path& model,
                                                         std::stop_token stop)
{
    auto session =
        TRY(create_cuda_session(model, THREADS, "TextDetector", std::move(stop), Arena::On, Waiting::Sleep));
    const auto& inputs = session->inputs();
    if (inputs.size() != 1 || inputs[0].shape.size() != 4 || session->outputs().empty())
        return failure(ErrorKind::UnusableModel, "{} finds no text in pictures", model.string());
    return std::make_shared<TextDetector>(std::move(session));
}

Result<cv::Mat> TextDetector::text_probability(const cv::Mat& picture, std::stop_token stop)
{
    const TensorInfo& input = m_session->inputs()[0];
    const cv::Size size = size_for_model(picture, input.shape);
    const std::vector<float> values = model_values(picture, size);
    std::unique_lock lock(m_lock);
    std::vector<Tensor> outputs = TRY(m_session->run(
        {{input.name, Tensor::borrow<float>({1, 3, size.height, size.width}, values)}}, {}, std::move(stop)));
    lock.unlock();
    const Tensor& output = outputs[0];
    if (output.type() != TensorType::Float32 || output.shape() != Shape{1, 1, size.height, size.width})
        return failure("The text detector answered the shape ({})", fmt::join(output.shape(), ", "));
    return cv::Mat(size, CV_32F, const_cast<void*>(output.data())).clone();
}

Result<std::vector<TextBox>> TextDetector::find(const cv::Mat& picture, float threshold, std::stop_token stop)
{
    return with_opencv([&]() -> Result<std::vector<TextBox>> {
        cv::Mat probability = TRY(text_probability(picture, std::move(stop)));
        return boxes_in(probability, threshold, picture.size());
    });
}
