// Pictures and masks as files.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <stop_token>
#include <string>

#include <opencv2/core.hpp>

#include "base/result.h"

struct Picture {
    cv::Mat colors;                 // blue, green, red; upright
    cv::Mat alpha;                  // empty when nothing is transparent
    std::string color_profile = {}; // ICC; empty for the usual colours
};

bool is_picture(const std::filesystem::path& file); // by its first bytes; anything else is taken for a film

// The first frame of a film.
Result<Picture> read_picture(const std::filesystem::path& file, std::stop_token stop = {});
Result<cv::Mat> read_film_frame(const std::filesystem::path& film, double seconds, std::stop_token stop);
Result<> write_png(const std::filesystem::path& file, const Picture& picture);

// From the pages: a picture that is red or white where something is to go. 255 there, else 0.
Result<cv::Mat> read_mask(std::span<const std::uint8_t> png);
// Stretched to the size of what it is for. Fails when nothing is marked.
Result<cv::Mat> fit_mask(const cv::Mat& mask, cv::Size size);
