#include "subtitles/burn.h"

#include <algorithm>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "media/probe.h"
#include "subtitles/ass.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

void ffmpeg(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), {"ffmpeg", "-v", "error", "-y"});
    ProcessResult result = run_process({.arguments = std::move(arguments)}).value();
    REQUIRE_MESSAGE(result.exit_code == 0, result.errors);
}

// The brightest point of the frame at one second.
int brightest(const fs::path& video)
{
    fs::path frame = video.string() + ".gray";
    ffmpeg({"-ss", "1", "-i", video, "-frames:v", "1", "-pix_fmt", "gray", "-f", "rawvideo", frame});
    std::string pixels = read_file(frame).value();
    int value = 0;
    for (char pixel : pixels)
        value = std::max<int>(value, static_cast<unsigned char>(pixel));
    return value;
}

// Makes a black video with one white subtitle beside it.
struct Scene {
    Scene(const fs::path& folder, const std::string& size, const std::string& seconds)
        : video(folder / "video.mkv"), subtitles(folder / "srt/subtitles.ass"),
          output(folder / "video/output.mp4")
    {
        fs::create_directories(folder);
        // Uncompressed sound, which an MP4 cannot hold.
        ffmpeg({"-f", "lavfi", "-i", "color=black:s=" + size + ":r=10:d=" + seconds, "-f", "lavfi", "-i",
                "sine=d=" + seconds, "-c:v", "ffv1", "-c:a", "pcm_s16le", video});
        std::vector<SrtCue> cues = {{1, 0s, 2s, "Hello 你好"}};
        REQUIRE(write_srt_file(folder / "a.srt", cues));
        REQUIRE(convert_srt_to_ass(folder / "a.srt", subtitles, {320, 180}));
    }
    fs::path video, subtitles, output;
};

}

TEST_CASE("The subtitles are in the picture, wherever the files lie")
{
    TemporaryFolder folder;
    Scene scene(folder / "it's 100%, [a]:b;c\\d", "321x181", "2");
    int last = -1;
    REQUIRE(burn_subtitles_task(scene.video, scene.subtitles, scene.output,
                                [&](int percent, auto) { last = percent; }, {}));
    CHECK(last == 100);
    CHECK(brightest(scene.video) < 30);
    CHECK(brightest(scene.output) > 200);
    CHECK(probe_media(scene.output).value().has_audio);
    CHECK(std::distance(fs::directory_iterator(scene.output.parent_path()), {}) == 2); // nothing else stayed

    CHECK(burn_subtitles_task("/none.mp4", scene.subtitles, scene.output, [](int, auto) {}, {}).error() ==
          "[ERR_FILE_NOT_FOUND] Input video not found: /none.mp4");
}

TEST_CASE("Letters keep their shape in films whose pixels are wide")
{
    TemporaryFolder folder;
    std::vector<SrtCue> cues = {{1, 0s, 2s, "OOOOOOOO"}};
    // Of the text, in a picture that is shown 640 pixels wide.
    auto shown_width = [&](const std::string& picture) {
        fs::path film = folder / "film.mkv", burned = folder / "burned.mp4", frame = folder / "frame.gray";
        ffmpeg({"-f", "lavfi", "-i", "color=black:r=10:d=2:" + picture, "-c:v", "ffv1", film});
        REQUIRE(convert_srt_to_ass(cues, folder / "a.ass", probe_video_resolution(film).value()));
        REQUIRE(burn_subtitles_task(film, folder / "a.ass", burned, [](int, auto) {}, {}));
        ffmpeg({"-ss", "1", "-i", burned, "-frames:v", "1", "-vf", "scale=640:360", "-pix_fmt", "gray", "-f",
                "rawvideo", frame});
        std::string pixels = read_file(frame).value();
        int first = 640, last = 0;
        for (int i = 0; i < 640 * 360; i++)
            if (static_cast<unsigned char>(pixels.at(i)) > 128) {
                first = std::min(first, i % 640);
                last = std::max(last, i % 640);
            }
        return last - first;
    };
    CHECK(shown_width("s=320x360:sar=2") == doctest::Approx(shown_width("s=640x360")).epsilon(0.05));
}

TEST_CASE("The six channels of a disc reach players that know only the usual arrangement")
{
    TemporaryFolder folder;
    Scene scene(folder.path(), "320x180", "1");
    const fs::path film = folder / "disc.mkv";
    ffmpeg({"-i", scene.video, "-c:v", "copy", "-af", "pan=5.1(side)|FL=c0|SR=c0", "-c:a", "ac3", film});
    REQUIRE(burn_subtitles_task(film, scene.subtitles, scene.output, [](int, auto) {}, {}));
    ProcessResult sound =
        run_process({.arguments = {"ffprobe", "-v", "error", "-show_entries", "stream=channel_layout", "-of",
                                   "csv=p=0", scene.output}})
            .value();
    CHECK(trim(sound.output) == "5.1");
}

TEST_CASE("A cancelled burn leaves the earlier video")
{
    TemporaryFolder folder;
    Scene scene(folder.path(), "1280x720", "10");
    fs::create_directories(scene.output.parent_path());
    REQUIRE(write_file(scene.output, "earlier"));
    std::stop_source stop;
    auto stop_at_once = [&](int, std::string_view) { stop.request_stop(); };
    Result<> burned =
        burn_subtitles_task(scene.video, scene.subtitles, scene.output, stop_at_once, stop.get_token());
    CHECK(burned.error().starts_with("__PIPELINE_CANCEL__:"));
    CHECK(*read_file(scene.output) == "earlier");
    CHECK(std::distance(fs::directory_iterator(scene.output.parent_path()), {}) == 1);
}
