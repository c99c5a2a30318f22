// A film without its subtitles against the text detector alone on the frames that it searches, and the memory
// that a short and a long film take.
#include <algorithm>
#include <chrono>
#include <functional>

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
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

void detect_alone(const SubtitleRemover& remover, int searches)
{
    cv::Mat frame(720, 1280, CV_8UC3);
    cv::randu(frame, 0, 255);
    for (int search = 0; search < searches; search++)
        (void)remover.detector->find(frame, 0.2f).value();
}

}

int main()
{
    Films films;
    const SubtitleRemover remover = films.remover();
    constexpr int SECONDS = 6, FRAMES = SECONDS * FPS, SEARCHES = (FRAMES + 2) / 3;
    const fs::path film = films.make(SECONDS);
    double ours = 1e9, reference = 1e9;
    for (int turn = 0; turn < 5; turn++) {
        ours = std::min(ours, seconds_for([&] { remove_subtitles(film, remover); }));
        reference = std::min(reference, seconds_for([&] { detect_alone(remover, SEARCHES); }));
    }
    fmt::print(
        "{} frames: {:.1f} a second; the detector alone on every third {:.1f}: {:.2f} times the time\n",
        FRAMES, FRAMES / ours, FRAMES / reference, ours / reference);

    for (int seconds : {10, 60}) {
        const fs::path longer = films.make(seconds);
        fmt::print("{} s of film: at most {:.0f} MB\n", seconds,
                   peak_megabytes([&] { remove_subtitles(longer, remover); }));
    }
}
