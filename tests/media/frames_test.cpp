/*
 * Checks the path of a film through process_video_frames(), which hands each picture to a routine
 * as bytes and writes the result with the film's sound. The tests make films with known colours,
 * times or faults, run them through run_frames(), and probe the new file or look at the bytes the
 * routine received. Some send the same film through mux_final_video() as well, since both must
 * keep picture times. The last tests cover failures and cancelling, where no file or process may
 * stay behind.
 */
#include "media/frames.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <thread>

#include <unistd.h>

#include "media/audio.h"
#include "media/mux.h"
#include "media/probe.h"
#include "media/wav.h"
#include "support/media_files.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

// One second: 25 pictures and a tone.
constexpr const char* FILM = "-f lavfi -i testsrc2=s=320x240:r=25:d=1 -f lavfi -i sine=440:d=1 -shortest ";

Result<> run_frames(const fs::path& input, const fs::path& output, const FrameRoutine& routine,
                    std::stop_token stop = {}, const FrameProgress& progress = {})
{
    // Size and rate come from a probe of the same file, so a film that cannot be probed throws
    // here before any picture is read.
    VideoStream video = probe_media(input).value().video.value();
    return process_video_frames(input, output, video.width, video.height, video.fps, stop, routine, progress);
}

// Blue, green, red of one place in the middle of the picture.
std::array<int, 3> middle_of(std::span<const std::uint8_t> frame, int width, int height)
{
    // Three bytes to a pixel and no gap between rows. At 320x240 the middle pixel starts at (120 *
    // 320 + 160) * 3 = 115680.
    auto at = static_cast<std::size_t>((height / 2 * width + width / 2) * 3);
    return {frame[at], frame[at + 1], frame[at + 2]};
}

// When each picture shows, in seconds.
std::vector<double> picture_times(const fs::path& video)
{
    // showinfo logs a line for each picture. -copyts keeps a late start as it is, and passthrough
    // keeps ffmpeg from doubling or dropping pictures to even out the pace.
    const std::string text = run_ffmpeg({"-copyts", "-i", video, "-an", "-vf", "showinfo", "-fps_mode",
                                         "passthrough", "-f", "null", "-"},
                                        60s)
                                 .value();
    std::vector<double> times;
    constexpr std::string_view MARK = "pts_time:";
    // The place moves past the mark before the number is read, so the next search cannot find the
    // same mark again.
    for (std::size_t at = 0; (at = text.find(MARK, at)) != std::string::npos;)
        times.push_back(std::strtod(text.c_str() + (at += MARK.size()), nullptr));
    return times;
}

}

TEST_CASE("Videos of every kind keep their shape, colours, length and sound")
{
    TemporaryFolder folder;
    const std::string blue = "-f lavfi -i color=0x2060c0:s=";
    const std::string tone = " -f lavfi -i sine=440:d=0.4 ";
    const fs::path chapters = folder / "chapters.txt";
    REQUIRE(write_file(chapters, ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/10\nSTART=0\nEND=4\n"));
    struct Case {
        const char* name;
        std::string arguments;
        int width, height; // of the new video
        bool has_sound = true;
    };
    // Each film has a trait that may get lost or break the run: ten-bit colour, odd sides, which
    // grow to even ones, no sound, a "%d" in the name that ffmpeg could take for a picture number,
    // pixels that are not square, or chapters and a time code beside the film.
    for (const Case& c : {
             Case{"hd.mp4",
                  blue + "1280x720:d=0.4" + tone + "-preset ultrafast -vf scale=out_color_matrix=bt709", 1280,
                  720},
             Case{"hevc10.mp4",
                  blue + "320x240:d=0.4" + tone + "-c:v libx265 -preset ultrafast -pix_fmt yuv420p10le", 320,
                  240},
             Case{"odd.mkv", blue + "321x241:d=0.4,format=bgr0" + tone + "-c:v ffv1 -c:a pcm_s16le", 322,
                  242},
             Case{"silent.webm", blue + "320x240:d=0.4 -c:v libvpx-vp9 -cpu-used 8", 320, 240, false},
             Case{"wide%d.mp4", blue + "320x240:d=0.4" + tone + "-vf setsar=16/11", 320, 240},
             Case{"camera.mov",
                  blue + "1280x720:d=0.4" + tone + "-i " + chapters.string() +
                      " -timecode 10:00:00:00 -preset ultrafast -vf scale=out_color_matrix=bt709",
                  1280, 720},
         }) {
        CAPTURE(c.name);
        fs::path input = make_media(folder / c.name, c.arguments), output = folder / "out.mp4";
        VideoStream before = probe_media(input).value().video.value();
        std::array<int, 3> color{};
        Result<> done = run_frames(input, output, [&](std::span<std::uint8_t> frame) -> Result<> {
            color = middle_of(frame, before.width, before.height);
            return {};
        });
        REQUIRE_MESSAGE(done.has_value(), done.error());
        // The colour 0x2060c0 in the order blue, green, red. The margin of 4 allows for the
        // rounding of YUV and lossy coding.
        const std::array expected{0xc0, 0x60, 0x20};
        for (std::size_t channel : {0, 1, 2})
            CHECK(std::abs(color[channel] - expected[channel]) <= 4);

        MediaInfo after = probe_media(output).value();
        CHECK(after.video->width == c.width);
        CHECK(after.video->height == c.height);
        CHECK(after.video->pixel_shape.numerator == before.pixel_shape.numerator);
        CHECK(after.has_audio == c.has_sound);
        // doctest adds 1 to the value before it applies the epsilon, so this allows about 0.14
        // seconds.
        CHECK(after.duration.value() == doctest::Approx(0.4).epsilon(0.1));
    }
}

TEST_CASE("Pictures at no even pace keep their times")
{
    TemporaryFolder folder;
    // Keeps all 25 pictures of the first second, then only those whose number divides by 3, from
    // 27 to 48, which makes 8. That is the 33 expected below.
    const fs::path even =
        make_media(folder / "even.mkv", "-f lavfi -i testsrc2=s=127x95:r=25:d=2 -f lavfi -i "
                                        "sine=d=2 -vf select=lt(t\\,1)+not(mod(n\\,3)) "
                                        "-fps_mode passthrough -c:v ffv1");
    // The offset goes with the first input, which gives only the pictures. They start 0.4 seconds
    // after the sound, and that gap has to survive too.
    const fs::path film = make_media(folder / "late.mkv", "-itsoffset 0.4 -i " + even.string() + " -i " +
                                                              even.string() + " -map 0:v -map 1:a -c copy");
    REQUIRE(run_frames(film, folder / "changed.mp4", [](auto) -> Result<> { return {}; }));
    const fs::path sound = make_media(folder / "sound.wav", "-f lavfi -i sine=d=2");
    auto dub = [&](const fs::path& source) {
        REQUIRE(mux_final_video(
            {.source_video = source, .target_audio = sound, .output_video = folder / "dubbed.mp4"},
            [](int, auto) {}, {}));
    };
    dub(film);
    const std::vector<double> before = picture_times(film);
    REQUIRE(before.size() == 33);
    for (const char* name : {"changed.mp4", "dubbed.mp4"}) {
        CAPTURE(name);
        const std::vector<double> after = picture_times(folder / name);
        REQUIRE(after.size() == before.size());
        // Allows 2 to 5 milliseconds, far less than the 40 between two pictures.
        for (std::size_t i = 0; i < before.size(); i++)
            CHECK(after[i] == doctest::Approx(before[i]).epsilon(0.002));
    }

    // An MKV rounds the times of an even film to milliseconds.
    REQUIRE(run_frames(make_media(folder / "even.mkv", "-f lavfi -i testsrc2=s=128x96:r=30000/1001:d=2"),
                       folder / "changed.mp4", [](auto) -> Result<> { return {}; }));
    const std::vector<double> times = picture_times(folder / "changed.mp4");
    REQUIRE(times.size() == 60);
    // At 30000/1001 pictures a second one lasts 33.37 ms, which an MKV stores as 33, 67, 100 and
    // so on. A tenth of a millisecond is less than that rounding, so the new film must have the
    // even pace back.
    for (std::size_t i = 0; i < times.size(); i++)
        CHECK(std::abs(times[i] - times[0] - static_cast<double>(i) * 1.001 / 30) < 0.0001);

    // An AVI film does not say when its pictures show, only in which order they are decoded.
    dub(make_media(folder / "old.avi", "-f lavfi -i testsrc2=s=128x96:d=1 -c:v libx264 -bf 3"));
    CHECK(std::ranges::is_sorted(picture_times(folder / "dubbed.mp4")));
}

TEST_CASE("Half pictures from television become whole ones")
{
    TemporaryFolder folder;
    // It grows brighter from one half to the next, so that every second row is darker.
    const fs::path film = make_media(folder / "tv.mpg", "-f lavfi -i color=white:s=128x96:r=50:d=0.6 -vf "
                                                        "fade=d=0.6,interlace=lowpass=0 -c:v mpeg2video "
                                                        "-flags +ildct+ilme -q:v 2");
    int frames = 0, most = 0;
    REQUIRE(run_frames(film, folder / "out.mp4", [&](std::span<std::uint8_t> frame) -> Result<> {
        // Compares the first byte of rows 48 and 49, which come from different halves. The fade
        // takes 30 steps from black to white, about 8 levels each, so halves merely woven together
        // would exceed the limit of 4.
        most = std::max(most, std::abs(frame[128 * 3 * 48] - frame[128 * 3 * 49]));
        frames++;
        return {};
    }));
    // 0.6 seconds at 50 a second are 30 pictures, woven in pairs into 15. One comes out for each
    // pair, not one for each half.
    CHECK(frames == 15);
    CHECK(most <= 4);
}

TEST_CASE("Pictures and sound of a broadcast keep their distance")
{
    TemporaryFolder folder;
    auto broadcast = [&](const char* name, const std::string& cut) {
        return make_media(folder / name, std::string(FILM) + cut + " -fps_mode passthrough -c:a mp2");
    };
    // atrim keeps the times of what is left, so the sound begins at 0.4 seconds. The WAV must last
    // the full second, with silence in front, and not 0.6.
    const fs::path late_sound = broadcast("sound.ts", "-af atrim=start=0.4"), wav = folder / "sound.wav";
    REQUIRE(extract_audio_wav(late_sound, wav, {}, {}));
    CHECK(wav_duration_secs(wav).value() == doctest::Approx(1).epsilon(0.05));

    for (const char* name : {"pictures.ts", "pictures.mpg"}) {
        CAPTURE(name);
        // Now the pictures are the late ones. The clock of a broadcast file need not start at
        // zero, so their 0.4 seconds have to be taken relative to the sound.
        const fs::path late_pictures = broadcast(name, "-vf trim=start=0.4");
        REQUIRE(run_frames(late_pictures, folder / "changed.mp4", [](auto) -> Result<> { return {}; }));
        REQUIRE(mux_final_video(
            {.source_video = late_pictures, .target_audio = wav, .output_video = folder / "dubbed.mp4"},
            [](int, auto) {}, {}));
        for (const char* film : {"changed.mp4", "dubbed.mp4"})
            CHECK(picture_times(folder / film).front() == doctest::Approx(0.4).epsilon(0.1));
    }
}

TEST_CASE("A film of high dynamic range stays one")
{
    TemporaryFolder folder;
    const fs::path film = make_media(
        folder / "hlg.mkv", "-f lavfi -i color=0x808080:s=128x96:d=0.4 -c:v libx265 -pix_fmt yuv420p10le "
                            "-colorspace bt2020nc -color_primaries bt2020 -color_trc arib-std-b67");
    REQUIRE(run_frames(film, folder / "out.mp4", [](auto) -> Result<> { return {}; }));
    const VideoStream after = probe_media(folder / "out.mp4").value().video.value();
    // Without these three tags a player would take the values for ordinary colours and show them
    // wrong.
    CHECK(after.color_matrix == "bt2020nc");
    CHECK(after.color_primaries == "bt2020");
    CHECK(after.color_transfer == "arib-std-b67");
}

TEST_CASE("A sky of ten bits has no bands in eight")
{
    TemporaryFolder folder;
    // Brightness rises by one ten-bit level every 8 pixels, so an eight-bit level spans 32. Plain
    // rounding would show these as bands.
    const fs::path film = make_media(folder / "ten.mkv", "-f lavfi -i nullsrc=s=128x96:d=0.1 -vf "
                                                         "format=yuv420p10,geq=lum=400+X/8:cb=512:cr=512 "
                                                         "-c:v ffv1");
    // The same film, brought to eight bits by ffmpeg itself. The routine must get identical bytes
    // from both.
    const fs::path plain =
        make_media(folder / "eight.mkv", "-i " + film.string() + " -pix_fmt yuv420p -c:v ffv1");
    std::vector<std::uint8_t> frames[2];
    for (auto [video, frame] : {std::pair{film, &frames[0]}, {plain, &frames[1]}})
        REQUIRE(run_frames(video, folder / "out.mp4", [&](std::span<std::uint8_t> pixels) -> Result<> {
            // Each picture overwrites the one before, so the last of each film is compared.
            frame->assign(pixels.begin(), pixels.end());
            return {};
        }));
    CHECK(frames[0] == frames[1]);
}

TEST_CASE("A phone's turned video is worked on upright")
{
    TemporaryFolder folder;
    // The left half is blue and the right one red. Turned by a quarter, the colours lie above each
    // other.
    fs::path lying = make_media(folder / "lying.mp4", "-f lavfi -i color=red:s=320x240:d=1 -vf "
                                                      "drawbox=w=160:h=240:color=blue:t=fill");
    fs::path phone =
        make_media(folder / "phone.mp4", "-i " + lying.string() + " -c copy -metadata:s:v rotate=90");
    bool upright = false;
    REQUIRE(run_frames(phone, folder / "out.mp4", [&](std::span<std::uint8_t> frame) -> Result<> {
        // 240 wide and 320 high: blue above red, or the other way round, never beside it.
        auto row = [&](int y) { return frame.subspan(static_cast<std::size_t>(y) * 240 * 3, 240 * 3); };
        auto is_blue = [](std::span<std::uint8_t> pixel) { return pixel[0] > 128; };
        // Both ends of row 20 have the same colour and row 300 has the other. A picture still
        // lying on its side would fail the first part.
        upright = is_blue(row(20)) == is_blue(row(20).last(3)) && is_blue(row(20)) != is_blue(row(300));
        return {};
    }));
    CHECK(upright);
    CHECK(probe_video_resolution(folder / "out.mp4").value().height == 320);

    // Only the width is given. The height follows from the upright 240x320, so 120 gives 160. The
    // "%d" has to stay in the name as it is.
    REQUIRE(extract_frame(phone, 0.5, folder / "at%d.jpg", 120));
    VideoStream image = probe_media(folder / "at%d.jpg").value().video.value();
    CHECK(image.width == 120);
    CHECK(image.height == 160);
    CHECK(extract_frame(phone, 99, folder / "late.jpg").error() == "The video has no frame at 99.000 s");
}

TEST_CASE("The routine's changes arrive, its failure ends the run")
{
    TemporaryFolder folder;
    fs::path film = make_media(folder / "film.mp4", FILM);
    std::uint64_t frames = 0, total = 0;
    auto paint_white = [](std::span<std::uint8_t> frame) -> Result<> {
        std::ranges::fill(frame, 255);
        return {};
    };
    // Each report overwrites the last, so the checks below see the final count and the final
    // estimate.
    REQUIRE(run_frames(film, folder / "out.mp4", paint_white, {}, [&](auto written, auto estimated) {
        frames = written;
        total = estimated;
    }));
    CHECK(frames == 25);
    CHECK(total == 25);
    auto expect_white = [](std::span<std::uint8_t> frame) -> Result<> {
        // White may lose a level or two in the lossy coding, hence 253 and not 255.
        return std::ranges::min(frame) > 253 ? Result<>() : failure("not white");
    };
    Result<> again = run_frames(folder / "out.mp4", folder / "again.mp4", expect_white);
    REQUIRE_MESSAGE(again.has_value(), again.error());

    // An earlier result survives a failed run.
    const std::string earlier = read_file(folder / "out.mp4").value();
    // The first picture of the test film is not white, so the routine refuses it while an older
    // out.mp4 already stands at the target.
    CHECK(run_frames(film, folder / "out.mp4", expect_white).error() == "not white");
    // What the routine throws has to reach the caller unchanged, though other processes are at
    // work by then.
    auto broken = [](auto) -> Result<> { throw std::runtime_error("broken"); };
    CHECK_THROWS_WITH(run_frames(film, folder / "out.mp4", broken), "broken");
    CHECK(read_file(folder / "out.mp4").value() == earlier);
    // Whoever fails first is named.
    CHECK(
        run_frames(film, folder / "gone/out.mp4", paint_white).error().contains("Encoding the video failed"));
    // film.mp4, out.mp4 and again.mp4, with nothing left of the three failed runs.
    CHECK(std::distance(fs::directory_iterator(folder.path()), {}) == 3);
}

TEST_CASE("Cancelling at any moment leaves no file and no process")
{
    TemporaryFolder folder;
    fs::path film = make_media(folder / "film.mp4", FILM);
    // The routine sleeps 20 ms for each of 25 pictures, so a run takes half a second at least. The
    // delays meet it before the start, while it starts up, in the middle and near the end.
    for (auto delay : {0ms, 30ms, 90ms, 200ms, 350ms, 600ms}) {
        CAPTURE(delay.count());
        std::stop_source cancel;
        std::jthread canceller([&] {
            std::this_thread::sleep_for(delay);
            cancel.request_stop();
        });
        auto slowly = [](auto) -> Result<> {
            std::this_thread::sleep_for(20ms);
            return {};
        };
        CHECK(run_frames(film, folder / "out.mp4", slowly, cancel.get_token()).error() == "user cancelled");
        // By now the token is stopped, so the extraction is cancelled from the outset.
        CHECK(extract_audio_wav(film, folder / "out.wav", {}, cancel.get_token()).error() == "cancelled");
        CHECK(std::distance(fs::directory_iterator(folder.path()), {}) == 1);
    }
    // Linux lists here the children that the main thread started, whose id equals that of the
    // process. One that has ended but was not waited for is still listed.
    std::ifstream children("/proc/self/task/" + std::to_string(::getpid()) + "/children");
    CHECK(std::string(std::istreambuf_iterator(children), {}).empty());
}
