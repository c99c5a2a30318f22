// What lies behind an address: title, picture, length, and the qualities to choose from.
#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "download/history.h"

struct FormatInfo {
    std::string quality; // "1080p", "4K"
    std::string format;  // the file's extension
    std::optional<std::uint64_t> filesize;
    bool has_audio = true;
    std::string format_id; // yt-dlp's name for it

    bool operator==(const FormatInfo&) const = default;
};

struct VideoInfo {
    std::string title;
    std::string thumbnail; // an address; may be empty
    double duration = 0;   // seconds
    Platform platform = Platform::Unknown;
    std::vector<FormatInfo> formats; // one for each quality, in yt-dlp's order
};

// `text` is an address or a message with one in it. Fails with a code alone, such as
// "[ERR_DOWNLOAD_URL_UNSUPPORTED]".
Result<VideoInfo> get_video_info(const std::string& text, std::stop_token stop = {});

// From yt-dlp's description of one video in JSON.
Result<VideoInfo> parse_video_info(std::string_view text);
