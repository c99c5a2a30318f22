// What a media file holds, read from ffmpeg's description of it.
#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

struct VideoSize {
    int width = 0, height = 0;
};

struct Ratio {
    int numerator = 1, denominator = 1;
};

struct VideoStream {
    int width = 0, height = 0; // upright, as ffmpeg decodes it and a player shows it
    double fps = 0;            // 0 when unknown
    std::string codec;         // as ffmpeg names it: "h264"
    bool is_rgb = false;       // its pixels are red, green and blue, as films of screens have them
    Ratio pixel_shape;         // width to height of one pixel, upright
    // As ffmpeg names them; empty when the file does not say.
    std::string color_matrix, color_primaries, color_transfer; // "bt709"

    VideoSize shown_size() const; // in square pixels
};

struct SoundTrack {
    std::string stream;       // "0:a:1"
    std::string codec;        // as ffmpeg names it: "aac"
    bool is_surround = false; // of more than two channels
};

struct MediaInfo {
    std::optional<double> duration;     // seconds
    double start = 0;                   // where its clock begins; some files count it as duration, too
    bool is_duration_estimated = false; // from the bit rate: may be far off
    std::optional<VideoStream> video;   // the first that is no cover picture
    bool has_audio = false;
    // The one that players play: the first marked as default, else the first. ffmpeg alone takes the one with
    // the most channels, perhaps another language.
    std::string sound = "0:a:0";
    std::vector<SoundTrack> sounds; // without those that television announces and never sends
    bool is_broadcast = false;      // as television sends it: an MPEG stream
};

// One run of ffmpeg tells everything; the functions below ask for one thing each.
Result<MediaInfo> probe_media(const std::filesystem::path& file);
MediaInfo parse_media_info(std::string_view ffmpeg_text);

// For a call of ffmpeg that takes only pictures or only sound from a film: it reads `stream`, such as
// "0:V:0", too. Of a broadcast, times count from the first stream that is read, so that each taken alone
// would lose its distance to the other. Goes behind the call's own output.
void read_beside(std::vector<std::string>& arguments, const MediaInfo& film, const std::string& stream);

Result<VideoSize> probe_video_resolution(const std::filesystem::path& file); // as it is shown
Result<double> probe_media_duration(const std::filesystem::path& file);      // seconds with fraction
Result<double> probe_duration_secs(const std::filesystem::path& file);       // whole seconds

// Refuses a file that stops long before its declared end, such as an interrupted download. What cannot be
// decided passes.
Result<> demux_preflight(const std::filesystem::path& file, std::stop_token stop = {});
Result<> demux_preflight(const std::filesystem::path& file, const MediaInfo& info, std::stop_token stop);
