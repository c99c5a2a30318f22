// Single frames, and whole videos changed frame by frame.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <stop_token>
#include <string_view>

#include "base/result.h"

// The frame at `seconds` as JPEG or PNG (by the name's ending), upright; `max_width` 0 keeps the size.
Result<> extract_frame(const std::filesystem::path& video, double seconds, const std::filesystem::path& image,
                       int max_width = 0, std::stop_token stop = {});

// Is there memory enough to work on a video of this size? `task` as in "not enough memory available to ...".
Result<> check_video_process_memory(std::string_view task, std::string_view advice, int width, int height);

// Changes one frame in place: rows of width x 3 bytes, blue first.
using FrameRoutine = std::function<Result<>(std::span<std::uint8_t> bgr)>;
// For a routine that needs to know what follows: each frame is looked at `frames` before it is changed.
struct FramePreview {
    std::size_t frames = 0; // so many are kept in memory
    FrameRoutine look;
};
using FrameProgress = std::function<void(std::uint64_t written, std::uint64_t estimated_total)>;

// Width, height and rate as probed. The new video keeps the input's sound and each picture its time; `output`
// is replaced only when it is complete. Cancelled: "user cancelled".
Result<> process_video_frames(const std::filesystem::path& input, const std::filesystem::path& output,
                              int width, int height, double fps, std::stop_token stop,
                              const FrameRoutine& routine, const FrameProgress& progress,
                              const FramePreview& preview = {});
