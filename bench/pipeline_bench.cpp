// A film on its way to its subtitles, against the same tools called by hand, one after the other.
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>

#include <fmt/format.h>

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
#include "pipeline/run_flow.h"
#include "projects/project.h"
#include "speech/whisper_native.h"

using namespace std::chrono_literals;

namespace {

void run(std::vector<std::string> arguments)
{
    if (run_process({.arguments = std::move(arguments)}).value().exit_code != 0)
        std::exit(1);
}

void ffmpeg(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), {"ffmpeg", "-v", "error", "-y"});
    run(std::move(arguments));
}

fs::path process_project(const fs::path& film, int round)
{
    Json record = create_project_files({{"name", fmt::format("Film {}", round)},
                                        {"project_type", 3},
                                        {"source_file", film.string()},
                                        {"source_language", "en"},
                                        {"whisper_model", "fast"},
                                        {"enable_srt_correction", false}})
                      .value();
    std::string id = record["id"];
    run_flow(flow_of(ProjectType::VideoSubtitle), id, {}, {}).value();
    return *project_dir_by_id(id);
}

void process_by_hand(const fs::path& film, const fs::path& models, const fs::path& ass,
                     const fs::path& folder)
{
    ffmpeg({"-i", film, "-vn", "-acodec", "pcm_s16le", folder / "sound.wav"});
    const Speech speech = load_speech(folder / "sound.wav", {}).value();
    recognize_with_whisper(speech, {"en", "base", models}, [](int) {}, {}).value();
    for (int frame = 1; frame <= 12; frame++) // to see where the subtitles disturb least
        ffmpeg({"-ss", std::to_string(frame * 180 / 13), "-i", film, "-frames:v", "1", "-update", "1",
                folder / "frame.ppm"});
    ffmpeg({"-i", film, "-vf", "ass='" + ass.string() + "'", "-c:a", "copy", "-c:v", "libx264", "-crf", "18",
            "-preset", "medium", "-pix_fmt", "yuv420p", "-movflags", "+faststart", folder / "hand.mp4"});
}

}

int main()
{
    const fs::path folder = fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid());
    StagingGuard removed_at_the_end(folder);
    const fs::path models = folder / "lumastra/models", film = folder / "film.mp4";
    fs::create_directories(models / "whisper-ggml-base");
    ::setenv("HOME", folder.c_str(), 1);
    // As wide and deep as the real one, so that it takes as long.
    run({"/usr/bin/python3", SOURCE_FOLDER "/tests/speech/make_whisper_model.py",
         models / "whisper-ggml-base/ggml-base.bin", "en", " We choose to go to the moon", "3", "512", "6"});
    ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1280x720:r=25:d=180", "-f", "lavfi", "-i", "sine=d=180",
            "-preset", "ultrafast", film});

    double ours = 1e9, by_hand = 1e9;
    for (int round = 1; round <= 2; round++) {
        fs::path project;
        ours = std::min(ours, seconds_for([&] { project = process_project(film, round); }));
        by_hand = std::min(by_hand, seconds_for([&] {
                               process_by_hand(film, models, project / "srt/subtitles.ass", folder);
                           }));
    }
    fmt::print("three minutes of video: {:.1f} s, by hand {:.1f} s: {:.2f} times\n", ours, by_hand,
               ours / by_hand);
}
