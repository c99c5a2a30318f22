// Where subtitles disturb least.
#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "base/result.h"

// "top" when the bottom quarter of the video holds subtitles already, or is busy most of the time, else
// "bottom".
Result<std::string> detect_subtitle_position(const std::filesystem::path& video, std::stop_token stop);
