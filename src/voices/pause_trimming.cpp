/*
 * Shortens long pauses inside speech and copies everything else unchanged. Loudness is measured in
 * short overlapping windows, runs of quiet windows become pauses, and long pauses with sound near
 * both sides become cuts, counted in samples. The cuts come out in order and without overlap,
 * which the final copy relies on.
 */
#include "voices/pause_trimming.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float SILENCE = 0.0056234132f; // -45 dBFS
constexpr std::size_t LONGEST_CLICK = 4; // frames of sound that do not end a pause
constexpr std::size_t LOOK_AROUND = 50;  // frames: 500 ms

struct Range {
    std::size_t begin = 0, end = 0;
};

std::size_t share_of(std::uint32_t rate, double factor)
{
    return static_cast<std::size_t>(factor * rate);
}

// Loudness in windows of 20 ms, one every 10 ms.
struct Loudness {
    std::size_t hop = 0; // samples
    std::vector<float> frames;

    Loudness(std::span<const float> samples, std::uint32_t rate)
        : hop(std::max<std::size_t>(share_of(rate, 0.01), 1))
    {
        std::size_t window = std::max<std::size_t>(share_of(rate, 0.02), 2);
        // Only whole hops count as frames, so the last window may be shorter than the others but
        // is never empty.
        for (std::size_t frame = 0; frame < samples.size() / hop; ++frame) {
            std::size_t begin = frame * hop, end = std::min(samples.size(), begin + window);
            double sum = 0;
            for (std::size_t i = begin; i < end; ++i)
                sum += static_cast<double>(samples[i]) * samples[i];
            frames.push_back(static_cast<float>(std::sqrt(sum / static_cast<double>(end - begin))));
        }
    }

    bool has_sound(std::size_t begin, std::size_t end, float threshold) const
    {
        return std::any_of(frames.begin() + begin, frames.begin() + std::min(end, frames.size()),
                           [&](float loudness) { return loudness >= threshold; });
    }
    // At the start or the end of the recording one of the two stretches is empty, so leading and
    // trailing silence is kept.
    bool is_between_speech(Range pause, float threshold) const
    {
        return has_sound(pause.end, pause.end + LOOK_AROUND, threshold) &&
               has_sound(pause.begin - std::min(pause.begin, LOOK_AROUND), pause.begin, threshold);
    }
};

std::vector<Range> find_pauses(const std::vector<float>& frames, float threshold)
{
    std::vector<Range> pauses;
    std::size_t last_silent = 0;
    for (std::size_t frame = 0; frame < frames.size(); ++frame) {
        if (!(frames[frame] < threshold))
            continue;
        // The difference less 1 is the number of loud frames since the last silent one. Silence up
        // to frame 9 and again at 14 has 4 between and stays one pause; silence again only at 15
        // begins a new one.
        if (pauses.empty() || frame - last_silent - 1 > LONGEST_CLICK)
            pauses.push_back({frame, frame});
        pauses.back().end = frame + 1;
        last_silent = frame;
    }
    return pauses;
}

// What goes of the pauses: all but a margin at each side. A shorter one may be a consonant's.
std::vector<Range> find_cuts(const Loudness& loudness, std::uint32_t rate)
{
    float peak = 1e-9f;
    for (float frame : loudness.frames)
        peak = std::max(peak, frame);
    float threshold = std::max(0.01f * peak, SILENCE);
    // At 16000 Hz the hop is 160 samples: a pause of 40 frames has 6400, more than the 4480
    // required, and keeps 1600 at each side. The shortest pause is longer than two margins, so a
    // cut cannot end before it begins.
    const std::size_t shortest = share_of(rate, 0.28), margin = share_of(rate, 0.1);
    std::vector<Range> cuts;
    for (Range pause : find_pauses(loudness.frames, threshold))
        if ((pause.end - pause.begin) * loudness.hop >= shortest &&
            loudness.is_between_speech(pause, threshold))
            cuts.push_back({pause.begin * loudness.hop + margin, pause.end * loudness.hop - margin});
    return cuts;
}

}

TrimmedSpeech trim_long_pauses(std::span<const float> samples, std::uint32_t sample_rate)
{
    std::vector<Range> cuts;
    if (Loudness loudness(samples, sample_rate); sample_rate > 0 && loudness.frames.size() >= 4)
        cuts = find_cuts(loudness, sample_rate);
    TrimmedSpeech trimmed;
    trimmed.samples.reserve(samples.size());
    std::size_t kept_from = 0;
    auto keep_until = [&](std::size_t end) {
        trimmed.samples.insert(trimmed.samples.end(), samples.begin() + kept_from, samples.begin() + end);
    };
    for (Range cut : cuts) {
        keep_until(cut.begin);
        kept_from = cut.end;
    }
    keep_until(samples.size());
    // There are cuts only when the rate is above zero, so this division is defined.
    if (!cuts.empty())
        trimmed.removed_seconds = static_cast<double>(samples.size() - trimmed.samples.size()) / sample_rate;
    return trimmed;
}
