// Fitting the clips of a two-hour film into their time and joining them, against reading the same sound and
// writing it once.
#include <chrono>
#include <cmath>
#include <functional>

#include <fmt/format.h>
#include <sys/resource.h>

#include "base/files.h"
#include "measure.h"
#include "media/wav.h"
#include "voices/clip_track.h"
#include "voices/pacing.h"

namespace {

constexpr std::uint32_t RATE = 24000;
constexpr int LINES = 1800; // one every 4 seconds

long peak_megabytes()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

// Every fourth line is a quarter too long.
std::vector<ClipTiming> write_clips(const fs::path& folder)
{
    std::vector<std::int16_t> sound(RATE * 5);
    for (std::size_t i = 0; i < sound.size(); ++i)
        sound[i] = static_cast<std::int16_t>(9000 * std::sin(0.05 * static_cast<double>(i)) *
                                             std::sin(0.0004 * static_cast<double>(i)));
    std::vector<ClipTiming> clips(LINES);
    for (int i = 0; i < LINES; ++i) {
        clips[i].index = i + 1;
        clips[i].path = clip_path(folder, i + 1);
        clips[i].start = i * 4;
        clips[i].end = i * 4 + 4;
        (void)write_wav(clips[i].path, std::span(sound).first(RATE * (i % 4 == 0 ? 5 : 3)), RATE);
    }
    return clips;
}

}

int main()
{
    StagingGuard folder(fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid()));
    fs::create_directories(folder.path());
    std::vector<ClipTiming> clips = write_clips(folder.path());
    double reference = seconds_for([&] {
        WavWriter track = *WavWriter::create(folder.path() / "once.wav", {.sample_rate = RATE});
        for (const ClipTiming& clip : clips)
            (void)track.write(read_wav_samples(clip.path)->samples);
        (void)track.finish();
    });
    double pacing = seconds_for([&] { (void)pace_clips(clips, RATE); });
    double joining = seconds_for([&] {
        std::vector<DroppedCue> dropped;
        (void)concat_clips_to_track(place_clips(clips, RATE, dropped), folder.path() / "track.wav", RATE);
    });
    fmt::print("two hours: pacing {:.2f} s, joining {:.2f} s; reading and writing once {:.2f} s: {:.1f} "
               "times (aim: 3), "
               "memory {} MB\n",
               pacing, joining, reference, (pacing + joining) / reference, peak_megabytes());
}
