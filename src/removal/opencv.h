// OpenCV throws; its exceptions end in the function that calls it.
#pragma once

#include <utility>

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
