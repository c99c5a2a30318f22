// The box that subtitles may stand on: an upright area of one colour behind the letters, opaque or half
// transparent.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

// `lines`: where `picture` (blue, green, red) has text. Lines beside each other may share a box. One that
// ends nowhere near its text is part of the scene, such as a wall or a sky, and no box.
std::vector<cv::Rect> subtitle_boxes(const cv::Mat& picture, const std::vector<cv::Rect>& lines);
