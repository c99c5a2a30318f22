// OpenCV throws; its exceptions end in the function that calls it.
#pragma once

#include <utility>
#include <vector>

#include <opencv2/core.hpp>

#include "base/result.h"

// Runs `body`, which gives a Result.
template <class Body>
std::invoke_result_t<Body> with_opencv(Body&& body)
{
    try {
        return std::forward<Body>(body)();
    } catch (const cv::Exception& error) {
        ErrorKind kind = error.code == cv::Error::StsNoMem ? ErrorKind::OutOfMemory : ErrorKind::Other;
        return failure(kind, "{}", error.err);
    }
}

// What two areas share, as a part of what they cover together: 1 for the same area.
inline double overlap_over_union(const cv::Rect& one, const cv::Rect& other)
{
    const double shared = (one & other).area(), covered = one.area() + other.area() - shared;
    return covered > 0 ? shared / covered : 0;
}

inline cv::Rect grown(const cv::Rect& area, int margin)
{
    return {area.x - margin, area.y - margin, area.width + 2 * margin, area.height + 2 * margin};
}

// Areas whose surroundings touch become one.
template <class Surroundings>
std::vector<cv::Rect> joined_neighbours(const std::vector<cv::Rect>& areas, Surroundings&& with_surroundings)
{
    std::vector<cv::Rect> joined;
    for (cv::Rect area : areas) {
        for (std::size_t i = 0; i < joined.size();) {
            if ((with_surroundings(joined[i]) & with_surroundings(area)).empty()) {
                i++;
                continue;
            }
            area |= joined[i];
            joined.erase(joined.begin() + static_cast<std::ptrdiff_t>(i));
            i = 0; // the larger area may touch one that was passed
        }
        joined.push_back(area);
    }
    return joined;
}
