// Paints over parts of a picture so that they look like their surroundings, with a neural model (LaMa).
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include <opencv2/core.hpp>

#include "models/inference.h"

// What was painted before in a film. Where nothing moves, the next frame takes it from here: a model's run
// costs as much as hundreds of frames.
struct PaintedArea {
    cv::Rect place;
    cv::Mat before, mask, after;
};
using PaintedAreas = std::vector<PaintedArea>;

class Inpainter
{
public:
    // A file that is no such model fails with ErrorKind::UnusableModel.
    static Result<std::shared_ptr<Inpainter>> load(const std::filesystem::path& model,
                                                   std::stop_token stop = {});
    Inpainter(std::unique_ptr<InferenceSession> session, std::size_t picture_input, cv::Size size)
        : m_session(std::move(session)), m_picture_input(picture_input), m_size(size)
    {}

    // Changes exactly the pixels of `picture` (blue, green, red) whose mask is not 0. `remembered` are the
    // areas of the frame before and becomes those of this one. Any thread.
    Result<> paint_over(cv::Mat& picture, const cv::Mat& mask, PaintedAreas* remembered = nullptr,
                        std::stop_token stop = {});

private:
    Result<cv::Mat> repaint(const cv::Mat& crop, const cv::Mat& mask, std::stop_token stop);

    std::mutex m_lock;
    const std::unique_ptr<InferenceSession> m_session; // runs under m_lock
    const std::size_t m_picture_input;                 // of the two inputs; the other takes the mask
    const cv::Size m_size;                             // the model's only one
};
