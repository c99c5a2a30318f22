// Where text stands in a picture, found by a neural model (PP-OCR's detector).
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include <opencv2/core.hpp>

#include "models/inference.h"

struct TextBox {
    cv::RotatedRect place; // covers the letters and a little around them
    float confidence = 0;  // 0 to 1
};

class TextDetector
{
public:
    // A file that is no such model fails with ErrorKind::UnusableModel.
    static Result<std::shared_ptr<TextDetector>> load(const std::filesystem::path& model,
                                                      std::stop_token stop = {});
    explicit TextDetector(std::unique_ptr<InferenceSession> session) : m_session(std::move(session)) {}

    // In a picture of three colours, blue first. `threshold` (0 to 1): the higher, the surer must the model
    // be. Any thread.
    Result<std::vector<TextBox>> find(const cv::Mat& picture, float threshold, std::stop_token stop = {});

private:
    Result<cv::Mat> text_probability(const cv::Mat& picture, std::stop_token stop);

    std::mutex m_lock;
    const std::unique_ptr<InferenceSession> m_session; // runs under m_lock
};
