/*
 * Learns what a media file holds from the text in which ffmpeg describes it, and checks whether
 * the file is as long as it claims. The text comes from describe_file, which shares a small cache
 * among its callers; parse_media_info goes through it line by line and hands the parts of a
 * stream's line to small readers. These skip what they cannot read, so callers must expect empty
 * values. The check, demux_preflight, takes the declared duration and start from there and lets
 * ffmpeg read the file without decoding it.
 */
#include "media/probe.h"

#include <algorithm>
#include <cmath>
#include <deque>

#include "base/error_text.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "media/ffmpeg.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::ffmpeg::probe";
constexpr std::size_t SHOWN_TEXT = 500;

// The commas inside brackets belong to a field: "yuv420p(tv, bt709)".
std::vector<std::string_view> split_fields(std::string_view text)
{
    std::vector<std::string_view> fields;
    std::size_t begin = 0;
    int depth = 0;
    // Goes one past the end, where a comma is assumed, so that the last field is added even if a
    // bracket stays open. There is thus at least one field, if only an empty one. The fields are
    // views into `text`, which has to outlive them.
    for (std::size_t at = 0; at <= text.size(); at++) {
        char letter = at < text.size() ? text[at] : ',';
        if (letter == '(' || letter == '[')
            depth++;
        else if (letter == ')' || letter == ']')
            depth--;
        else if (letter == ',' && (depth <= 0 || at == text.size())) {
            fields.push_back(trim(text.substr(begin, at - begin)));
            begin = at + 1;
        }
    }
    return fields;
}

// "30 fps", "1k tbr"
std::optional<double> read_rate(std::string_view field, std::string_view unit)
{
    if (!field.ends_with(unit))
        return {};
    // "1k tbr" leaves "1k" and gives 1000. Zero or no number gives nothing, so the caller keeps
    // what it has.
    field.remove_suffix(unit.size());
    double factor = 1;
    if (field.ends_with('k')) {
        field.remove_suffix(1);
        factor = 1000;
    }
    auto rate = parse_number<double>(field);
    if (!rate || *rate <= 0)
        return {};
    return *rate * factor;
}

// Two whole numbers around a mark, with anything behind: "1920x1080 [SAR", "16:11 DAR".
std::optional<std::pair<int, int>> read_pair(std::string_view text, char mark)
{
    std::size_t at = text.find(mark);
    if (at == std::string_view::npos)
        return {};
    std::string_view second = text.substr(at + 1);
    auto first_number = parse_number<int>(text.substr(0, at));
    // The second number ends at its first other character: "1080 [SAR" gives 1080. Zeros are
    // refused below; a shape of "0:1", with which ffmpeg says that it knows none, leaves the
    // default in place, and shown_size can divide by the second number.
    auto second_number = parse_number<int>(second.substr(0, second.find_first_not_of("0123456789")));
    if (!first_number || !second_number || *first_number <= 0 || *second_number <= 0)
        return {};
    return std::pair(*first_number, *second_number);
}

// "yuv420p10le(tv, bt2020nc/bt2020/smpte2084)"; one name stands for three that are the same.
void read_colors(std::string_view pixel_format, VideoStream& stream)
{
    constexpr std::string_view MATRICES[] = {"bt709",    "bt470bg", "smpte170m", "smpte240m", "fcc",
                                             "bt2020nc", "bt2020c", "gbr",       "ycgco",     "unknown"};
    std::size_t open = pixel_format.find('(');
    if (open == std::string_view::npos)
        return;
    std::string_view inside = pixel_format.substr(open + 1, pixel_format.rfind(')') - open - 1);
    for (std::string_view field : split_fields(inside)) {
        std::vector<std::string_view> names = split(field, '/');
        // Other notes stand in the same brackets, such as "tv" or "progressive". Only a field that
        // begins with a known matrix is about colours.
        if (std::ranges::find(MATRICES, names[0]) == std::end(MATRICES))
            continue;
        // "bt709" alone fills all three places; "bt2020nc/bt2020/smpte2084" stays as it is.
        names.resize(3, names[0]);
        auto known = [](std::string_view name) {
            return std::string(name == "unknown" || name == "reserved" ? "" : name);
        };
        // Empty stands for a file that does not say, and color_space in frames.cpp then chooses by
        // the picture's size.
        stream.color_matrix = known(names[0]);
        stream.color_primaries = known(names[1]);
        stream.color_transfer = known(names[2]);
    }
}

std::string first_word(std::string_view text)
{
    return std::string(text.substr(0, text.find_first_of(" ,")));
}

// What stands behind "Video:".
VideoStream read_video_stream(std::string_view text)
{
    VideoStream stream;
    std::optional<double> base_rate;
    std::vector<std::string_view> fields = split_fields(text);
    stream.codec = first_word(text);
    if (fields.size() > 1) {
        read_colors(fields[1], stream);
        // Only the part before the bracket counts, since "gbr" can also be the name of a matrix
        // inside it.
        for (std::string_view order : {"rgb", "bgr", "gbr", "pal8"})
            stream.is_rgb |= fields[1].substr(0, fields[1].find('(')).contains(order);
    }
    for (std::string_view field : fields) {
        // The first size counts. A shape or rate in a later field replaces an earlier one, though.
        if (auto size = read_pair(field, 'x'); size && stream.width == 0)
            std::tie(stream.width, stream.height) = *size;
        if (std::size_t shape = field.find("SAR "); shape != std::string_view::npos)
            if (auto ratio = read_pair(field.substr(shape + 4), ':'))
                stream.pixel_shape = {ratio->first, ratio->second};
        if (auto rate = read_rate(field, " fps"))
            stream.fps = *rate;
        if (auto rate = read_rate(field, " tbr"))
            base_rate = rate;
    }
    // The base rate only stands in where the line names no "fps".
    if (stream.fps == 0)
        stream.fps = base_rate.value_or(0);
    return stream;
}

// What stands behind "Audio:": "dts (DTS), 48000 Hz, 5.1(side), fltp".
SoundTrack read_sound(std::string_view text)
{
    std::vector<std::string_view> fields = split_fields(text);
    // The third field is the channel layout. A line too short to have one does not count as
    // surround.
    const bool is_surround =
        fields.size() > 2 && fields[2] != "mono" && fields[2] != "stereo" && fields[2] != "downmix";
    return {.codec = first_word(text), .is_surround = is_surround};
}

void turn_upright(VideoStream& stream, double degrees)
{
    // 90, -90 and 270 degrees lay a picture on its side; 0 and 180 keep its width and height. The
    // pixels turn with it: 720x576 at 16:15 becomes 576x720 at 15:16.
    if (std::lround(std::abs(degrees)) % 180 != 90)
        return;
    std::swap(stream.width, stream.height);
    std::swap(stream.pixel_shape.numerator, stream.pixel_shape.denominator);
}

// What ffmpeg said of the files that were asked about last. The steps of a run ask about the same few again
// and again, and each start of ffmpeg takes a quarter of a second.
class Descriptions
{
public:
    std::optional<std::string> find(const fs::path& file, const FileStamp& stamp) const
    {
        return m_all.read([&](const auto& all) -> std::optional<std::string> {
            // The stamp has to match too: a file that was written anew is not found under its old
            // one, and the old text drops out in time.
            for (const Description& known : all)
                if (known.file == file && known.stamp == stamp)
                    return known.text;
            return {};
        });
    }
    void add(const fs::path& file, const FileStamp& stamp, const std::string& text)
    {
        // The seventeenth pushes out the one added first, even if that was asked for a moment ago:
        // finding a text does not move it.
        constexpr std::size_t MOST = 16;
        m_all.with([&](auto& all) {
            all.push_back({file, stamp, text});
            if (all.size() > MOST)
                all.pop_front();
        });
    }

private:
    struct Description {
        fs::path file;
        FileStamp stamp;
        std::string text;
    };
    Guarded<std::deque<Description>> m_all; // the newest last
};

Result<std::string> describe_file(const fs::path& file)
{
    static Descriptions descriptions;
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "{}", file.string());
    // Taken before ffmpeg looks at the file. If the file changes meanwhile, the text is kept under
    // the old stamp and not found again. Without a stamp nothing is looked up or kept.
    const std::optional<FileStamp> stamp = file_stamp(file);
    if (stamp)
        if (std::optional<std::string> known = descriptions.find(file, *stamp))
            return *std::move(known);
    log_debug(LOG, "[ProbeDuration] Using ffmpeg: {}", ffmpeg_path());
    log_debug(LOG, "[ProbeDuration] Probing file: {}", file.string());
    std::string text = TRY(describe_media(file));
    // A text without streams is not kept, so that a file that is still being written is asked
    // about again.
    if (stamp && text.contains("Stream #"))
        descriptions.add(file, *stamp, text);
    return text;
}

std::string shown(std::string_view text)
{
    return std::string(first_characters(text, SHOWN_TEXT));
}

}

MediaInfo parse_media_info(std::string_view text)
{
    MediaInfo info;
    bool in_video = false; // the lines below a stream's own belong to it
    int sounds = 0, best_sound = -1;
    for (std::string_view line : split_lines(text)) {
        line = trim(line);
        if (line.starts_with("Duration:")) {
            // A file's name may hold a line like this one; the real one comes after the name.
            sounds = 0, best_sound = -1;
            // Drops whatever a misleading name has left in `info`. Both phrases are sought in the
            // whole text because ffmpeg prints them before this line; "mpeg" also matches the
            // beginning of "mpegts".
            info = {.is_duration_estimated = text.contains("Estimating duration from bitrate"),
                    .is_broadcast = text.contains("Input #0, mpeg")};
            std::string_view time = trim(line.substr(9));
            info.duration = parse_ffmpeg_time(time.substr(0, time.find(',')));
            for (std::string_view field : split_fields(line))
                if (field.starts_with("start: "))
                    info.start = parse_number<double>(field.substr(7)).value_or(0);
        } else if (line.starts_with("Stream #")) {
            std::size_t video = line.find(": Video: ");
            // Only the first video that is no cover is read. Another stream's line ends it, so
            // that a rotation below a second video does not turn the first.
            in_video = !info.video && video != std::string_view::npos && !line.contains("(attached pic)");
            if (in_video)
                info.video = read_video_stream(line.substr(video + 9));
            if (const std::size_t audio = line.find(": Audio: "); audio != std::string_view::npos) {
                SoundTrack sound = read_sound(line.substr(audio + 9));
                // Silent tracks are counted too, as ffmpeg does; otherwise the names of those
                // behind them would point to the wrong track.
                sound.stream = fmt::format("0:a:{}", sounds++);
                // Television announces tracks that it never sends.
                const int rank = line.contains(" 0 channels") ? 0 : line.contains("(default)") ? 2 : 1;
                // Among equals the first wins: ranks 1, 2, 2 choose "0:a:1". As the best begins at
                // -1, a track of rank 0 is still named if there is no other, although `sounds`
                // leaves it out.
                if (rank > best_sound)
                    info.sound = sound.stream;
                best_sound = std::max(best_sound, rank);
                info.has_audio = true;
                if (rank > 0)
                    info.sounds.push_back(std::move(sound));
            }
        } else if (constexpr std::string_view ROTATION = "displaymatrix: rotation of ";
                   in_video && line.starts_with(ROTATION)) {
            line.remove_prefix(ROTATION.size());
            if (auto degrees = parse_number<double>(line.substr(0, line.find(' '))))
                turn_upright(*info.video, *degrees);
        }
    }
    return info;
}

VideoSize VideoStream::shown_size() const
{
    // 720x576 with pixels of 64:45 is shown as 1024x576. The 1.0 in front makes this a calculation
    // in floating point, where large sizes do not overflow.
    return {saturate<int>(std::round(1.0 * width * pixel_shape.numerator / pixel_shape.denominator)), height};
}

Result<MediaInfo> probe_media(const fs::path& file)
{
    return parse_media_info(TRY(describe_file(file)));
}

void read_beside(std::vector<std::string>& arguments, const MediaInfo& film, const std::string& stream)
{
    // A second output that is thrown away, so it belongs behind the first one's file name. The
    // question mark lets films without that stream pass.
    if (film.is_broadcast) // other films need not be read whole for their sound
        arguments.insert(arguments.end(), {"-map", stream + "?", "-c", "copy", "-f", "null", "-"});
}

Result<VideoSize> probe_video_resolution(const fs::path& file)
{
    MediaInfo info = TRY(probe_media(file));
    // Both limits are excluded, and the sides are measured as stored. The width returned is that
    // in square pixels and may lie outside them.
    auto is_usable = [](int length) { return length > 100 && length < 10000; };
    if (!info.video || !is_usable(info.video->width) || !is_usable(info.video->height))
        return failure("Cannot parse resolution");
    return info.video->shown_size();
}

Result<double> probe_media_duration(const fs::path& file)
{
    std::string text = TRY(describe_file(file));
    std::optional<double> duration = parse_media_info(text).duration;
    if (!duration) {
        log_error(LOG, "[FFmpeg] Cannot parse duration. stderr output:\n{}", text);
        return failure("Cannot parse duration. ffmpeg stderr: {}", shown(text));
    }
    return *duration;
}

Result<double> probe_duration_secs(const fs::path& file)
{
    // Whole seconds, rounded down: 59.9 gives 59, and anything below one second gives 0.
    return std::floor(TRY(probe_media_duration(file)));
}

namespace {

// How many seconds from `start` on can really be read, without decoding them.
Result<double> readable_seconds(const fs::path& file, double start, std::stop_token stop)
{
    std::vector<std::string> arguments{"-stats"};
    if (start > 0)
        arguments.insert(arguments.end(), {"-ss", fmt::format("{:.3f}", start)});
    // Each stream is optional, so that films without sound and sound without pictures can be read
    // as well.
    arguments.insert(arguments.end(), {"-i", ffmpeg_file(file), "-map", "0:V:0?", "-map", "0:a:0?", "-c",
                                       "copy", "-f", "null", "-"});
    return last_ffmpeg_time(TRY(run_ffmpeg(arguments, 120s, stop))).value_or(0);
}

// Seconds that are missing at the end; 0 for a whole file.
Result<double> missing_seconds(const fs::path& file, double declared, double start, std::stop_token stop)
{
    constexpr double END = 10;
    // The quick way: of a film of 3600 s only what follows 3590 is read, and 5 s of that are
    // enough to call it whole. Films of up to 10 s are read from the beginning at once.
    if (declared > END && TRY(readable_seconds(file, declared - END, stop)) >= END / 2)
        return 0;
    double missing = declared - std::max(start, 0.0) - TRY(readable_seconds(file, 0, stop));
    // Declared lengths are seldom exact, so 5 s or 2 % may be missing, whichever is more. If 400 s
    // of 600 can be read, 200 are missing, more than the 12 allowed; from 250 s on the 2 % decide.
    return missing > std::max(5.0, declared * 0.02) ? missing : 0;
}

}

Result<> demux_preflight(const fs::path& file, std::stop_token stop)
{
    // A failed probe is no error here: without a duration the check cannot tell, and lets the file
    // pass.
    return demux_preflight(file, probe_media(file).value_or(MediaInfo()), stop);
}

Result<> demux_preflight(const fs::path& file, const MediaInfo& info, std::stop_token stop)
{
    // A duration that ffmpeg estimated from the bitrate is no promise of the file's, so nothing
    // can be missing from it.
    Result<double> missing = info.duration && !info.is_duration_estimated
                                 ? missing_seconds(file, *info.duration, info.start, stop)
                                 : failure("it declares no duration");
    // Has to come before the next test, which would take a reading that was broken off for an
    // unclear one and let the file pass.
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "cancelled");
    // Only a file found to be too short is refused. One that cannot be measured, for instance
    // because reading took over 120 s, goes on with a warning.
    if (!missing) {
        log_warn(LOG, "[Probe] Demux pre-flight inconclusive for {}: {}", file.string(), missing.error());
        return {};
    }
    if (*missing == 0)
        return {};
    return coded_failure(
        "ERR_PIPELINE_FAILED",
        "{} holds only {:.1f} seconds of media but declares {:.1f} ({:.1f} seconds missing); "
        "the pass was refused before any processing rather than writing a truncated video. "
        "Re-download or re-copy the file — a stream that stops early is usually an "
        "interrupted transfer, not a codec problem",
        file.string(), *info.duration - *missing, *info.duration, *missing);
}
