// Joining a dub and its background with a film, against ffmpeg called by hand.
#include <algorithm>
#include <chrono>
#include <cstdlib>

#include <fmt/format.h>

#include "media/mux.h"

using namespace std::chrono_literals;

namespace {

void ffmpeg(const std::vector<std::string>& arguments)
{
    if (!run_ffmpeg(arguments, 600s))
        std::exit(1);
}

double seconds_of(const auto& work)
{
    auto start = std::chrono::steady_clock::now();
    work();
    return (std::chrono::steady_clock::now() - start) / 1.0s;
}

}

int main()
{
    char folder_name[] = "/tmp/mux_benchXXXXXX";
    const std::filesystem::path folder = ::mkdtemp(folder_name);
    auto file = [&](const char* name) { return (folder / name).string(); };
    ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1280x720:r=25:d=600", "-preset", "ultrafast", file("film.mp4")});
    ffmpeg({"-f", "lavfi", "-i", "sine=d=600:r=48000", file("dub.wav")});
    ffmpeg({"-f", "lavfi", "-i", "sine=300:d=600:r=44100", "-ac", "2", file("background.wav")});
    const std::string graph = "[1:a]aformat=sample_rates=44100:channel_layouts=stereo,apad=whole_dur=600[a];"
                              "[2:a]atrim=0:600[b];[a][b]amix=duration=first:normalize=0,"
                              "alimiter=level=0:limit=0.95:latency=1[out]";
    double ours = 1e9, by_hand = 1e9;
    for (int round = 0; round < 3; round++) {
        ours = std::min(ours, seconds_of([&] {
                            (void)*mux_final_video(
                                {file("film.mp4"), file("dub.wav"), file("background.wav"), file("ours.mp4")},
                                [](int, auto) {}, {});
                        }));
        by_hand = std::min(by_hand, seconds_of([&] {
                               ffmpeg({"-y",
                                       "-i",
                                       file("film.mp4"),
                                       "-i",
                                       file("dub.wav"),
                                       "-i",
                                       file("background.wav"),
                                       "-filter_complex",
                                       graph,
                                       "-map",
                                       "0:v",
                                       "-map",
                                       "[out]",
                                       "-c:v",
                                       "copy",
                                       "-c:a",
                                       "aac",
                                       "-b:a",
                                       "192k",
                                       "-movflags",
                                       "+faststart",
                                       file("hand.mp4")});
                           }));
    }
    std::filesystem::remove_all(folder);
    fmt::print("joining 10 minutes: {:.2f} s, by hand {:.2f} s: {:.2f} times\n", ours, by_hand,
               ours / by_hand);
}
