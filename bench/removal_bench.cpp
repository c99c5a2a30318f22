// The memory that a short and a long film take while their subtitles are removed. Then the time, against the
// text detector alone on the frames that it searches, and against what nobody can do without: the detector
// beside one ffmpeg that decodes and encodes the film.
#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
#include "media/film_format.h"
#include "removal/film_removal.h"

using namespace std::chrono_literals;

namespace {

constexpr int FPS = 25;

struct Films {
    StagingGuard removed_at_the_end{fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid())};
    fs::path path = removed_at_the_end.path();

    Films()
    {
        run_process(
            {.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/removal/make_removal_models.py", path,
                           SOURCE_FOLDER "/third_party/ocr-models/assets/ch_PP-OCRv4_det_infer.onnx"}})
            .value();
    }
    // A moving picture with a line of text.
    fs::path make(int seconds) const
    {
        const fs::path film = path / fmt::format("{}.mp4", seconds);
        run_process(
            {.arguments = {"ffmpeg", "-v", "error", "-f", "lavfi", "-i",
                           fmt::format("mandelbrot=s=1280x720:r={},drawtext=text='The train leaves at "
                                       "seven':fontsize=40:fontcolor=white:x=400:y=640",
                                       FPS),
                           "-t", std::to_string(seconds), film}})
            .value();
        return film;
    }
    SubtitleRemover remover() const
    {
        const fs::path models = path / "subtitle-remove";
        return load_subtitle_remover(models / "det_v3.onnx", models / "inpainting_lama_2025jan.onnx").value();
    }
};

void remove_subtitles(const fs::path& film, const SubtitleRemover& remover)
{
    remove_subtitles_from_film(
        {film, fs::path(film).replace_extension("out.mp4"), *probe_media(film).value().video}, remover, {})
        .value();
}

std::vector<cv::Mat> searched_frames(const fs::path& film)
{
    std::vector<cv::Mat> frames;
    const VideoStream video = *probe_media(film).value().video;
    int number = 0;
    process_video_frames(
        film, fs::path(film).replace_extension("copy.mp4"), video.width, video.height, video.fps, {},
        [&](std::span<std::uint8_t> bgr) -> Result<> {
            if (number++ % 3 == 0)
                frames.push_back(cv::Mat(video.height, video.width, CV_8UC3, bgr.data()).clone());
            return {};
        },
        {})
        .value();
    return frames;
}

void detect(const SubtitleRemover& remover, const std::vector<cv::Mat>& frames)
{
    for (const cv::Mat& frame : frames)
        (void)remover.detector->find(frame, 0.2f).value();
}

void transcode(const fs::path& film)
{
    std::vector<std::string> arguments{"ffmpeg", "-v", "error", "-y", "-i", film, "-vf", "format=bgr24"};
    arguments.insert(arguments.end(), x264_encode_args().begin(), x264_encode_args().end());
    arguments.push_back(fs::path(film).replace_extension("copy.mp4"));
    run_process({.arguments = arguments}).value();
}

}

int main()
{
    Films films;
    const SubtitleRemover remover = films.remover();
    for (int seconds : {10, 60}) {
        const fs::path longer = films.make(seconds);
        fmt::print("{} s of film: at most {:.0f} MB\n", seconds,
                   peak_megabytes([&] { remove_subtitles(longer, remover); }));
    }

    constexpr int SECONDS = 30, FRAMES = SECONDS * FPS; // starting ffmpeg hardly counts
    const fs::path film = films.make(SECONDS);
    const std::vector<cv::Mat> searched = searched_frames(film);
    double ours = 1e9, detector = 1e9, bare = 1e9;
    for (int turn = 0; turn < 2; turn++) {
        ours = std::min(ours, seconds_for([&] { remove_subtitles(film, remover); }));
        detector = std::min(detector, seconds_for([&] { detect(remover, searched); }));
        bare = std::min(bare, seconds_for([&] {
                            std::jthread beside(transcode, film);
                            detect(remover, searched);
                        }));
    }
    fmt::print(
        "{} frames: {:.1f} a second; {:.2f} times the detector alone, {:.2f} times the detector beside "
        "a bare ffmpeg\n",
        FRAMES, FRAMES / ours, ours / detector, ours / bare);
}
