#include "media/frames.h"

#include <atomic>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <thread>

#include <endian.h>
#include <fcntl.h>

#include "base/error_text.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/system.h"
#include "base/text.h"
#include "media/ffmpeg.h"
#include "media/film_format.h"
#include "media/probe.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::ffmpeg::filter";

}

Result<> extract_frame(const fs::path& video, double seconds, const fs::path& image, int max_width,
                       std::stop_token stop)
{
    if (!path_exists(video))
        return coded_failure("ERR_FILE_NOT_FOUND", "{}", video.string());
    std::string suffix = image.extension().string();
    StagingGuard staged(staging_path_beside(image, suffix.empty() ? "jpg" : suffix.substr(1)));
    std::vector<std::string> arguments{"-y"};
    if (seconds > 0)
        arguments.insert(arguments.end(), {"-ss", fmt::format("{:.3f}", seconds)});
    std::vector<std::string> input = ffmpeg_input(video);
    arguments.insert(arguments.end(), input.begin(), input.end());
    // "-update": the image's name is no pattern for numbered ones either.
    arguments.insert(arguments.end(), {"-frames:v", "1", "-update", "1"});
    if (max_width > 0)
        arguments.insert(arguments.end(), // in square pixels, which those of a DVD are not
                         {"-vf", fmt::format("scale='min({},iw*sar)':'2*round(ow/dar/2)'", max_width)});
    arguments.insert(arguments.end(), {"-q:v", "2", ffmpeg_file(staged.path())});
    TRY(run_ffmpeg(arguments, 30s, stop));
    if (!path_exists(staged.path()))
        return failure("The video has no frame at {:.3f} s", seconds);
    return rename_into_place(staged.path(), image);
}

Result<> check_video_process_memory(std::string_view task, std::string_view advice, int width, int height)
{
    // A frame's pixels in the inpainter's buffers, and the models beside them.
    auto pixels =
        static_cast<std::uint64_t>(std::max(width, 0)) * static_cast<std::uint64_t>(std::max(height, 0));
    std::uint64_t needed = pixels * 384 / 1'000'000 + 1536;
    MemoryStatus memory = memory_status();
    if (memory.total_bytes == 0 || memory.free_bytes >> 20 >= needed)
        return {};
    log_error(LOG, "[VideoProcess] Refusing to start: {} MB of free commit needed for {}x{}, {}", needed,
              width, height, describe_memory_status());
    return coded_failure(
        "ERR_PIPELINE_FAILED",
        "not enough memory available to {} ({} MB of free commit needed for a {}x{} source); "
        "{} [{}]",
        task, needed, width, height, advice, describe_memory_status());
}

namespace {

// How the colours of a video become red, green and blue, and back. Names of ffmpeg's.
struct ColorSpace {
    std::string decode, encode;              // matrices, for the scale filter
    std::string matrix, primaries, transfer; // written into the new video
};

ColorSpace color_space(const VideoStream& video)
{
    const ColorSpace HD{"bt709", "bt709", "bt709", "bt709", "bt709"},
        SD{"bt601", "bt601", "smpte170m", "smpte170m", "smpte170m"},
        WIDE{"bt2020", "bt2020", "bt2020nc", "bt2020", "bt709"};
    const std::string& matrix = video.color_matrix;
    auto [less, more] = std::minmax(video.width, video.height);
    const bool is_hd = matrix.empty() || matrix == "gbr"
                           ? more >= 1280 || less > 576 // a file that does not say is read as players do
                           : matrix == "bt709";
    ColorSpace space = matrix.starts_with("bt2020") ? WIDE : is_hd ? HD : SD;
    if (!matrix.empty())
        space.decode = "auto";
    // A film of high dynamic range stays one: its values mean nothing without these.
    if (!video.color_primaries.empty())
        space.primaries = video.color_primaries;
    if (!video.color_transfer.empty() && !video.color_transfer.starts_with("bt470")) // not read by ffmpeg
        space.transfer = video.color_transfer;
    return space;
}

// Chosen so that a pixel that the routine leaves alone comes out as it was: the colours of two by two pixels
// are spread and averaged again. With the usual settings every pass makes the picture darker and greener.
constexpr const char* SPREAD = "flags=neighbor+accurate_rnd+full_chroma_int";
constexpr const char* AVERAGE = "flags=area+accurate_rnd";

// Ten bits become eight before anything else: the flags above would leave bands in skies.
constexpr const char* EIGHT_BITS =
    "format=yuv410p|yuv411p|yuv420p|yuv422p|yuv440p|yuv444p|yuvj420p|yuvj422p|yuvj440p|yuvj444p|"
    "yuva420p|yuva422p|yuva444p|gray|gbrp|gbrap";

struct FramePlan {
    fs::path input;
    MediaInfo info; // of the input, which has a video
    int width, height;
    double fps;
    ColorSpace colors;

    std::size_t frame_bytes() const
    {
        return static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * 3;
    }
};

// Frames travel with their times, as a QuickTime film in which each is a fragment of its own: pictures that
// come at no even pace keep their place beside the sound.
std::vector<std::string> decoder_arguments(const FramePlan& plan)
{
    const std::string input = ffmpeg_file(plan.input),
                      filter = fmt::format("{},{},scale={}:{}:in_color_matrix={}:{}", WHOLE_PICTURES,
                                           EIGHT_BITS, plan.width, plan.height, plan.colors.decode, SPREAD);
    std::vector<std::string> arguments{"-loglevel", "error", "-i",  input, "-map", "0:V:0",
                                       "-an",       "-sn",   "-dn", "-vf", filter};
    // Chapters and a camera's timecode would come as tracks of their own.
    arguments.insert(arguments.end(),
                     {"-fps_mode", "passthrough", "-enc_time_base", "1:360000", "-pix_fmt", "bgr24", "-c:v",
                      "rawvideo", "-f", "mov", "-movflags", "frag_every_frame+delay_moov+default_base_moof",
                      "-map_chapters", "-1", "-write_tmcd", "0", "pipe:1"});
    read_beside(arguments, plan.info, "0:a:0");
    return arguments;
}

std::vector<std::string> encoder_arguments(const FramePlan& plan, const fs::path& output)
{
    std::string filter = fmt::format("{},scale=out_color_matrix={}:out_range=tv:{},setsar={}/{}", EVEN_SIZE,
                                     plan.colors.encode, AVERAGE, plan.info.video->pixel_shape.numerator,
                                     plan.info.video->pixel_shape.denominator);
    std::vector<std::string> arguments{"-y",  "-loglevel", "error",  "-copyts", "-f",
                                       "mov", "-i",        "pipe:0", "-vf",     filter};
    arguments.insert(arguments.end(), x264_encode_args().begin(), x264_encode_args().end());
    arguments.insert(arguments.end(),
                     {"-colorspace", plan.colors.matrix, "-color_primaries", plan.colors.primaries,
                      "-color_trc", plan.colors.transfer, ffmpeg_file(output)});
    return arguments;
}

// An ffmpeg with a pipe for frames. Its messages are read beside, so that it never waits for us to do so.
class FrameChild
{
public:
    static Result<std::unique_ptr<FrameChild>> start(const std::vector<std::string>& arguments,
                                                     ChildStream input, ChildStream output)
    {
        ProcessOptions options = ffmpeg_process(arguments);
        options.input = input;
        options.output = output;
        options.errors = ChildStream::Pipe;
        Result<ChildProcess> process = ChildProcess::start(options);
        if (!process)
            return ffmpeg_missing(process.error());
        return std::make_unique<FrameChild>(std::move(*process));
    }
    explicit FrameChild(ChildProcess process)
        : m_process(std::move(process)), m_reader([this] { read_messages(); })
    {
        constexpr int PIPE_BYTES = 1 << 20; // frames are large; fewer changes between the processes
        ::fcntl(std::max(m_process.input(), m_process.output()), F_SETPIPE_SZ, PIPE_BYTES);
    }
    ~FrameChild() { m_process.kill(); }

    ChildProcess& process() { return m_process; }
    // Waits for the end; fails with the child's own words.
    Result<> finish(std::string_view what)
    {
        m_process.close_input();
        int exit_code = m_process.wait();
        m_reader.join();
        if (auto kind = ffmpeg_failure(exit_code, m_messages))
            return failure(*kind, "{} the video failed (exit {}): {}", what, exit_code,
                           trim(replace_invalid_utf8(m_messages)));
        return {};
    }

private:
    void read_messages()
    {
        constexpr std::size_t KEPT = 2000;
        char buffer[4096];
        while (std::size_t got = read_full(m_process.errors(), buffer, sizeof buffer))
            m_messages.append(buffer, std::min(got, KEPT - std::min(KEPT, m_messages.size())));
    }
    ChildProcess m_process;
    std::string m_messages; // the thread's until it has ended
    std::jthread m_reader;
};

struct Frame {
    std::string heading; // the film's boxes between the frame before and this one's pixels
    std::vector<std::uint8_t> pixels;
};

// Frames on their way from one thread to another.
class FrameQueue
{
public:
    void push(Frame frame)
    {
        std::lock_guard lock(m_lock);
        m_frames.push_back(std::move(frame));
        m_changed.notify_one();
    }
    void end() // no more will come
    {
        std::lock_guard lock(m_lock);
        m_ended = true;
        m_changed.notify_one();
    }
    // Waits for the next one. Nothing after the last, and once `stop` is requested.
    std::optional<Frame> pop(const std::stop_token& stop)
    {
        std::unique_lock lock(m_lock);
        m_changed.wait(lock, stop, [&] { return m_ended || !m_frames.empty(); });
        if (stop.stop_requested() || m_frames.empty())
            return std::nullopt;
        Frame frame = std::move(m_frames.front());
        m_frames.pop_front();
        return frame;
    }

private:
    std::mutex m_lock;
    std::condition_variable_any m_changed;
    std::deque<Frame> m_frames; // guarded by m_lock
    bool m_ended = false;       // guarded by m_lock
};

// Takes a film from one ffmpeg through the routine to the other. All three work at once: one thread reads
// frames, the caller's changes them, one writes them. The same few frames go round, so that a long film takes
// no more memory than a short one.
class FrameRelay
{
public:
    FrameRelay(const FramePlan& plan, std::size_t held, FrameChild& decoder, FrameChild& encoder)
        : m_decoder(decoder), m_encoder(encoder), m_kill(m_halt.get_token(), [this] {
              m_decoder.process().kill();
              m_encoder.process().kill();
          })
    {
        // While a model looks at one frame, the children work on those around it.
        constexpr std::size_t UNDER_WAY = 8;
        for (std::size_t i = 0; i < UNDER_WAY + held; i++)
            m_unused.push({{}, std::vector<std::uint8_t>(plan.frame_bytes())});
        m_reader = std::jthread([this] {
            note(read_frames());
            m_decoded.end();
        });
        m_writer = std::jthread([this] { note(write_frames()); });
    }
    ~FrameRelay() { m_halt.request_stop(); } // the threads end by it, also when the routine throws

    Result<> run(const std::stop_token& stop, const FrameRoutine& routine, const FramePreview& preview,
                 const std::function<void(std::uint64_t written)>& progress)
    {
        std::stop_callback halt_on_cancel(stop, [this] { m_halt.request_stop(); });
        std::uint64_t told = 0;
        auto tell = [&] {
            while (told < m_written)
                progress(++told);
        };
        std::deque<Frame> held;
        auto change_first = [&] {
            Result<> changed = routine(held.front().pixels);
            if (changed)
                m_changed.push(std::move(held.front()));
            held.pop_front();
            note(std::move(changed));
            tell();
        };
        while (std::optional<Frame> frame = m_decoded.pop(m_halt.get_token())) {
            if (preview.look)
                note(preview.look(frame->pixels));
            held.push_back(*std::move(frame));
            if (held.size() > preview.frames)
                change_first();
        }
        while (!held.empty() && !m_halt.stop_requested())
            change_first();
        m_changed.end();
        m_reader.join();
        m_writer.join();
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "user cancelled");
        TRY(m_result.copy());
        tell();
        return {};
    }

private:
    // The first failure counts and ends the others' work; what they say then only follows from it.
    void note(Result<> result)
    {
        if (result)
            return;
        m_result.with([&](Result<>& first) {
            if (first)
                first = std::move(result);
        });
        m_halt.request_stop();
    }

    Result<> read_frames()
    {
        for (std::uint64_t number = 0;; number++) {
            std::optional<Frame> frame = m_unused.pop(m_halt.get_token());
            if (!frame)
                return {};
            if (!TRY(read_frame(*frame))) {
                TRY(m_decoder.finish("Decoding"));
                return number > 0 ? Result<>() : failure("The video holds no frames");
            }
            m_decoded.push(*std::move(frame));
        }
    }

    // False at the film's end. It consists of boxes, each with its size and kind in front.
    Result<bool> read_frame(Frame& frame)
    {
        frame.heading.clear();
        for (;;) {
            if (!read_on(frame.heading, 8))
                return false;
            std::uint32_t size = 0;
            std::memcpy(&size, frame.heading.data() + frame.heading.size() - 8, sizeof size);
            const std::size_t bytes = std::size_t{be32toh(size)} - 8;
            if (frame.heading.ends_with("mdat") && bytes == frame.pixels.size())
                return read_full(m_decoder.process().output(), reinterpret_cast<char*>(frame.pixels.data()),
                                 bytes) == bytes;
            if (constexpr std::size_t LARGEST_HEADING = 1 << 20; bytes > LARGEST_HEADING)
                return failure("Decoding the video gave frames of another size");
            if (!read_on(frame.heading, bytes))
                return false;
        }
    }

    bool read_on(std::string& text, std::size_t bytes)
    {
        const std::size_t begin = text.size();
        text.resize(begin + bytes);
        return read_full(m_decoder.process().output(), text.data() + begin, bytes) == bytes;
    }

    Result<> write_frames()
    {
        while (std::optional<Frame> frame = m_changed.pop(m_halt.get_token())) {
            const std::string_view pixels{reinterpret_cast<const char*>(frame->pixels.data()),
                                          frame->pixels.size()};
            const int encoder = m_encoder.process().input();
            if (!write_all(encoder, frame->heading) || !write_all(encoder, pixels)) {
                TRY(m_encoder.finish("Encoding"));
                return failure("Encoding the video ended at frame {}", m_written.load());
            }
            m_written++;
            m_unused.push(*std::move(frame));
        }
        return m_encoder.finish("Encoding");
    }

    FrameChild &m_decoder, &m_encoder;
    FrameQueue m_unused, m_decoded, m_changed;
    std::atomic<std::uint64_t> m_written = 0;
    Guarded<Result<>> m_result;
    std::stop_source m_halt; // cancelled, or somebody failed
    std::stop_callback<std::function<void()>> m_kill;
    std::jthread m_reader, m_writer; // last: they use all of the above
};

// The new picture without sound.
Result<> write_changed_video(const FramePlan& plan, const fs::path& video, std::stop_token stop,
                             const FrameRoutine& routine, const FramePreview& preview,
                             const FrameProgress& progress)
{
    auto decoder = TRY(FrameChild::start(decoder_arguments(plan), ChildStream::Null, ChildStream::Pipe));
    auto encoder =
        TRY(FrameChild::start(encoder_arguments(plan, video), ChildStream::Pipe, ChildStream::Null));
    const auto estimated = saturate<std::uint64_t>(std::round(plan.info.duration.value_or(0) * plan.fps));
    return FrameRelay(plan, preview.frames, *decoder, *encoder)
        .run(stop, routine, preview, [&](std::uint64_t written) {
            if (progress)
                progress(written, std::max(estimated, written));
        });
}

Result<> add_sound(const FramePlan& plan, const fs::path& picture, const fs::path& output,
                   std::stop_token stop)
{
    std::string suffix = output.extension().string();
    StagingGuard staged(staging_path_beside(output, suffix.empty() ? "mp4" : suffix.substr(1)));
    const std::string film = ffmpeg_file(picture), sound = ffmpeg_file(plan.input);
    // "-seek_timestamp" leaves pictures that begin after the sound where they are.
    std::vector<std::string> arguments{"-y",    "-i",   sound, "-seek_timestamp", "1", "-i", film, "-map",
                                       "1:v:0", "-c:v", "copy"};
    const std::vector<std::string> sounds = sound_arguments(plan.input, plan.info.sounds, stop);
    arguments.insert(arguments.end(), sounds.begin(), sounds.end());
    arguments.insert(arguments.end(), {"-movflags", "+faststart", ffmpeg_file(staged.path())});
    read_beside(arguments, plan.info, "0:V:0");
    TRY(run_ffmpeg(arguments, ffmpeg_timeout_secs(plan.info.duration), stop));
    return rename_film_into_place(staged.path(), output);
}

Result<> change_video(const FramePlan& plan, const fs::path& output, std::stop_token stop,
                      const FrameRoutine& routine, const FramePreview& preview, const FrameProgress& progress)
{
    TRY(demux_preflight(plan.input, plan.info, stop));
    StagingGuard picture(staging_path_beside(output, "mp4"));
    TRY(write_changed_video(plan, picture.path(), stop, routine, preview, progress));
    if (!path_exists(picture.path()))
        return failure("temporary video is missing");
    return add_sound(plan, picture.path(), output, stop);
}

}

Result<> process_video_frames(const fs::path& input, const fs::path& output, int width, int height,
                              double fps, std::stop_token stop, const FrameRoutine& routine,
                              const FrameProgress& progress, const FramePreview& preview)
{
    MediaInfo info = TRY(probe_media(input));
    if (!info.video || width <= 0 || height <= 0 || !(fps > 0))
        return failure("No video to work on in {}", input.string());
    FramePlan plan{input, info, width, height, fps, color_space(*info.video)};
    Result<> done = change_video(plan, output, stop, routine, preview, progress);
    if (!done && stop.stop_requested())
        return failure(ErrorKind::Cancelled, "user cancelled");
    return done;
}
