/*
 * Chooses the ffmpeg arguments that bring pictures and sound into a film any common player takes.
 * Pictures get one filter chain and shared x264 settings. Each sound track is copied if its codec
 * is suitable and a short trial shows that MP4 accepts it, and is encoded as AAC otherwise. These
 * trials run ffmpeg, so collecting the sound arguments can block.
 */
#include "media/film_format.h"

#include <algorithm>

#include "base/text.h"
#include "media/ffmpeg.h"

using namespace std::chrono_literals;

namespace {

bool is_among(std::initializer_list<std::string_view> codecs, std::string_view codec)
{
    return std::ranges::find(codecs, codec) != codecs.end();
}

void append(std::vector<std::string>& arguments, const std::vector<std::string>& more)
{
    arguments.insert(arguments.end(), more.begin(), more.end());
}

}

// Only interlaced frames are deinterlaced, one picture for each frame. Times close to the even
// grid of the frame rate then move onto it: at 25 a second, 0.0412 s is 1.03 frames and becomes
// tick 14400, while 0.044 s is 1.1 frames and stays.
const char* const WHOLE_PICTURES = "bwdif=mode=send_frame:deint=interlaced,settb=1/360000,"
                                   "setpts='if(lt(abs((T-STARTT)*FR-round((T-STARTT)*FR)),0.07),"
                                   "STARTPTS+round(round((T-STARTT)*FR)/FR/TB),PTS)'";

bool fits_into_mp4(const std::filesystem::path& file, const std::string& stream, std::stop_token stop)
{
    const Result<std::string> copied =
        run_ffmpeg({"-y", "-i", ffmpeg_file(file), "-map", stream, "-c", "copy", "-t", "1", "-f", "mp4",
                    "-movflags", "empty_moov", "/dev/null"},
                   60s, stop);
    // A copy can succeed and still complain of packets without times; that counts as not fitting.
    return copied && !copied->contains("Timestamps are unset");
}

bool is_played_everywhere(const VideoStream& pictures)
{
    return is_among({"h264", "hevc", "vp9", "av1"}, pictures.codec) && !pictures.is_rgb;
}

// A frame lasts 14400 ticks at 25 a second and 12012 at 30000/1001. With vfr the times set by the
// filters are kept.
const std::vector<std::string>& x264_encode_args()
{
    // The usual rates have whole numbers of these ticks.
    static const std::vector<std::string> arguments{"-c:v",      "libx264", "-crf",           "18",
                                                    "-preset",   "medium",  "-pix_fmt",       "yuv420p",
                                                    "-fps_mode", "vfr",     "-enc_time_base", "1:360000"};
    return arguments;
}

std::vector<std::string> picture_arguments(const VideoStream& pictures, const std::string& drawing)
{
    std::string filter = WHOLE_PICTURES;
    if (!drawing.empty())
        filter += "," + drawing;
    // Comes after the drawing so that it sees the final size: x264 takes no odd width or height in
    // yuv420p.
    filter += fmt::format(",{}", EVEN_SIZE);
    std::vector<std::string> colors;
    if (pictures.is_rgb) { // players take what does not say for BT.709, ffmpeg for BT.601
        // The conversion and the tags below belong together; changing one alone would shift the
        // colors.
        filter += ",scale=out_color_matrix=bt709:out_range=tv:flags=area+accurate_rnd";
        colors = {"-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709"};
    }
    std::vector<std::string> arguments{"-vf", filter};
    append(arguments, x264_encode_args());
    append(arguments, colors);
    return arguments;
}

std::vector<std::string> sound_arguments(const std::filesystem::path& film,
                                         std::span<const SoundTrack> sounds, std::stop_token stop)
{
    // Arrangements of speakers and rates that every player knows.
    constexpr const char* FORMAT =
        "aformat=sample_rates=48000|44100:channel_layouts=mono|stereo|3.0|4.0|5.0|5.1";
    std::vector<std::string> arguments;
    for (std::size_t i = 0; i < sounds.size(); i++) {
        const auto& [stream, codec, is_surround] = sounds[i];
        // The order of the maps numbers the output's sound streams, and `i` in the options below
        // relies on it. No other sound may be mapped before these.
        append(arguments, {"-map", stream});
        // The trial comes second, so a codec outside the list costs no run of ffmpeg.
        if (is_among({"aac", "mp3", "mp2", "opus"}, codec) && fits_into_mp4(film, stream, stop))
            append(arguments, {fmt::format("-c:a:{}", i), "copy"});
        else
            append(arguments, {fmt::format("-c:a:{}", i), "aac", fmt::format("-b:a:{}", i),
                               is_surround ? "384k" : "192k", fmt::format("-filter:a:{}", i), FORMAT});
    }
    return arguments;
}
