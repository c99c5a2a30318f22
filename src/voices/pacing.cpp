/*
 * Fits the recorded clips of a track into their time by stretching those that run over. The clips
 * are sorted by start and measured, one base rate is taken from the whole track, each clip gets a
 * speed from that rate and its own room, and those that need it are rewritten in parallel. The
 * entries point into the caller's vector, so it must not be sorted or resized after measuring. A
 * clip that cannot be opened or has another sample rate is left out of the reckoning.
 */
#include "voices/pacing.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <future>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "media/wav.h"
#include "voices/time_stretch.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_pacing";

constexpr double FASTEST = 1.5;
// Just under FASTEST, so a clamped speed is recognised without a test for exact equality.
constexpr double CAPPED = 1.499999;
constexpr double AUDIBLE = 1.005;      // a speed at or below it leaves the clip alone
constexpr double SAME_LENGTH = 0.01;   // ratios this close to 1 are no change
constexpr double NO_TIME = 1e-9;       // seconds
constexpr double COUNTED_STRETCH = 30; // seconds. One overlong early line must not speed up a whole film

struct PacingEntry {
    ClipTiming* clip;
    std::uint64_t frames = 0; // of the file
    double speech = 0;        // seconds
    double budget = 0;        // the time that is left for it
    double speed = 1;
};

std::vector<PacingEntry> measure(std::vector<ClipTiming>& clips, std::uint32_t sample_rate)
{
    std::vector<PacingEntry> entries;
    for (ClipTiming& clip : clips) {
        Result<WavReader> wav = WavReader::open(clip.path);
        if (!wav) {
            log_warn(LOG, "[TtsPacing] Cannot read clip {}, leaving it at natural pace: {}",
                     clip.path.string(), wav.error());
            continue;
        }
        if (wav->format().sample_rate != sample_rate) {
            log_warn(LOG, "[TtsPacing] Clip {} is {} Hz but the track is {} Hz, leaving it at natural pace",
                     clip.path.string(), wav->format().sample_rate, sample_rate);
            continue;
        }
        entries.push_back({&clip, wav->frames(), static_cast<double>(wav->frames()) / sample_rate});
    }
    return entries;
}

// The slowest speed at which all speech before each clip is over when that clip begins.
double find_base_rate(const std::vector<PacingEntry>& entries)
{
    // Needs the entries in order of their start. With 24 s of speech in each of three clips that
    // start at 0, 20 and 40 s, the second is passed over for having only 20 s before it, and the
    // third gives 48 / 40 = 1.2. Without entries the loop does not run, so front is not called and
    // the rate is 1.
    double base = 1, speech = 0;
    for (const PacingEntry& entry : entries) {
        double available = entry.clip->start - entries.front().clip->start;
        if (available >= COUNTED_STRETCH)
            base = std::max(base, speech / available);
        speech += entry.speech;
    }
    return std::min(base, FASTEST);
}

// A clip begins when the one before it is over: what is late catches up.
void choose_speeds(std::vector<PacingEntry>& entries, double base_rate)
{
    // Lateness is carried from clip to clip. A clip of 4 s in a cue from 0 to 2 s gets the cap of
    // 1.5 and ends at 2.67 s; the next, with a cue from 2 to 5 s, has 2.33 s left and needs 1.2
    // for 2.8 s of speech.
    double free_from = 0;
    for (PacingEntry& entry : entries) {
        const double begin = std::max(entry.clip->start, free_from);
        entry.budget = entry.clip->end - begin;
        // A late start can leave no time or less than none, where the division would give a huge
        // or negative speed.
        const double needed = entry.budget > NO_TIME ? entry.speech / entry.budget : FASTEST;
        entry.speed = std::clamp(std::max(base_rate, needed), 1.0, FASTEST);
        free_from = begin + entry.speech / entry.speed;
    }
}

Result<> pace_clip(const PacingEntry& entry, std::uint32_t sample_rate)
{
    ClipTiming& clip = *entry.clip;
    Result<WavSamples> wav = read_wav_samples(clip.path);
    if (!wav) {
        log_warn(LOG, "[TtsPacing] Cannot read clip {}, leaving it at natural pace: {}", clip.path.string(),
                 wav.error());
        return {};
    }
    // A speed of 1.008 would shorten the clip by only 0.8 %, so its file and its timing stay as
    // they are.
    if (std::abs(1 / entry.speed - 1) < SAME_LENGTH)
        return {};
    const std::vector<std::int16_t> faster = wsola_stretch(wav->samples, entry.speed, sample_rate);
    if (faster.size() == entry.frames)
        return {};
    TRY(write_wav(clip.path, faster, sample_rate));

    // The notes go by the length that came out, not by the speed that was asked for: 3 s that
    // became 2.4 s are noted as 1.25.
    double speech = static_cast<double>(faster.size()) / sample_rate, ratio = entry.speech / speech;
    clip.final_duration = round2(speech);
    clip.speed = std::abs(ratio - 1) < SAME_LENGTH ? 1 : round2(ratio);
    clip.effective_duration = round2(clip.original_duration / clip.speed);
    clip.wsola = entry.speed < CAPPED ? "pace" : "pace_capped";
    log_debug(LOG, "[TtsPacing] Cue {} paced to {:.2f}x: {:.2f}s -> {:.2f}s in a {:.2f}s budget", clip.index,
              clip.speed, entry.speech, speech, entry.budget);
    return {};
}

// The clips beside each other on all processors: each is a file of its own.
Result<> pace_all(std::span<const PacingEntry> entries, std::uint32_t sample_rate)
{
    std::vector<Result<>> paced(entries.size());
    // Hands each index to one thread, which alone writes that slot of paced, so the slots need no
    // lock. After a failure it jumps to the end: clips already begun are finished, and no others
    // are started.
    std::atomic<std::size_t> next = 0;
    auto work = [&] {
        for (std::size_t i = next++; i < entries.size(); i = next++)
            if (paced[i] = pace_clip(entries[i], sample_rate); !paced[i])
                next = entries.size(); // a full disk will not take the others either
    };
    // hardware_concurrency may return 0; then there are no helpers and the calling thread does all
    // the work.
    std::vector<std::future<void>> helpers(
        std::min<std::size_t>(std::thread::hardware_concurrency(), entries.size()));
    for (std::future<void>& helper : helpers)
        helper = std::async(std::launch::async, work);
    work();
    // Every helper must be done before paced is read; get also rethrows what a helper threw.
    for (std::future<void>& helper : helpers)
        helper.get();
    for (const Result<>& one : paced)
        TRY(one);
    return {};
}

}

Result<PacingSummary> pace_clips(std::vector<ClipTiming>& clips, std::uint32_t sample_rate)
{
    std::ranges::stable_sort(clips, {}, &ClipTiming::start);
    std::vector<PacingEntry> entries = measure(clips, sample_rate);
    PacingSummary summary{.clips = entries.size(), .base_rate = find_base_rate(entries)};
    choose_speeds(entries, summary.base_rate);
    for (const PacingEntry& entry : entries) {
        // These counts go by the chosen speed, so a clip that pace_clip then leaves alone is still
        // counted.
        summary.paced += entry.speed > AUDIBLE;
        summary.capped += entry.speed >= CAPPED;
        summary.speech_seconds += entry.speech;
    }
    std::vector<PacingEntry> too_long;
    for (const PacingEntry& entry : entries) {
        entry.clip->natural_speech = round2(entry.speech);
        if (entry.frames > 0 && entry.speed > AUDIBLE)
            too_long.push_back(entry);
        else
            log_debug(LOG,
                      "[TtsPacing] Cue {} keeps natural pace (speech {:.2f}s, budget {:.2f}s, base {:.3f}x)",
                      entry.clip->index, entry.speech, entry.budget, summary.base_rate);
    }
    TRY(pace_all(too_long, sample_rate));
    log_info(LOG, "[TtsPacing] {} clips, base rate {:.3f}x, {} paced, {:.1f}s of speech", summary.clips,
             summary.base_rate, summary.paced, summary.speech_seconds);
    return summary;
}

void read_preview_clip(std::span<ClipTiming> clips, std::uint32_t sample_rate)
{
    for (ClipTiming& clip : clips) {
        Result<WavReader> wav = WavReader::open(clip.path);
        if (!wav) {
            log_warn(LOG, "[TtsPacing] Cannot read preview clip {}, leaving it as written: {}",
                     clip.path.string(), wav.error());
            continue;
        }
        if (wav->format().sample_rate != sample_rate) {
            log_warn(LOG, "[TtsPacing] Preview clip {} is {} Hz but track is {} Hz, left as written",
                     clip.path.string(), wav->format().sample_rate, sample_rate);
            continue;
        }
        // Nothing is stretched here, so the natural and the final length are the same.
        clip.natural_speech = clip.final_duration = round2(static_cast<double>(wav->frames()) / sample_rate);
        clip.speed = 1;
        clip.effective_duration = round2(clip.original_duration);
        clip.wsola = "none";
    }
    log_info(LOG, "[TtsPacing] {} preview clip(s) shipped at natural pace (a single cue has no track base)",
             clips.size());
}
