#include "voices/time_stretch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "base/numbers.h"

namespace {

constexpr double LEAST_WEIGHT = 0.35; // at the ends, where frames do not overlap, a smaller one would amplify

std::vector<double> hann_window(std::size_t length)
{
    std::vector<double> window(length);
    for (std::size_t i = 0; i < length; ++i)
        window[i] =
            0.5 *
            (1 - std::cos(2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(length - 1)));
    return window;
}

// Nearly all time goes into scoring: how well each place of `samples` continues `heard`. Neighbouring places
// are scored side by side, so each score is still summed in order and is the same on every machine.
constexpr int LANES = 4, ROWS = 8;
using Lanes = double __attribute__((vector_size(LANES * sizeof(double))));
using LooseLanes =
    double __attribute__((vector_size(LANES * sizeof(double)), aligned(sizeof(double)), may_alias));

__attribute__((target_clones("avx2", "default"))) void
score_places(std::span<const double> heard, const double* samples, std::span<double, LANES * ROWS> scores)
{
    Lanes sums[ROWS] = {};
    for (std::size_t i = 0; i < heard.size(); ++i)
#pragma GCC unroll 8
        for (int row = 0; row < ROWS; ++row)
            sums[row] += heard[i] * *reinterpret_cast<const LooseLanes*>(samples + i + LANES * row);
    std::memcpy(scores.data(), sums, sizeof sums);
}

// The place from 0 to `last` whose samples continue `heard` best. Reads up to LANES x ROWS samples more.
std::size_t best_match(std::span<const double> heard, std::span<const double> samples, std::size_t last,
                       std::size_t fallback)
{
    double best_score = -1e9;
    std::size_t best = fallback;
    std::array<double, LANES * ROWS> scores;
    for (std::size_t begin = 0; begin <= last; begin += scores.size()) {
        score_places(heard, samples.data() + begin, scores);
        for (std::size_t i = 0; i < scores.size() && begin + i <= last; ++i)
            if (scores[i] > best_score) {
                best_score = scores[i];
                best = begin + i;
            }
    }
    return best;
}

}

std::vector<std::int16_t> wsola_stretch(std::span<const std::int16_t> samples, double speed,
                                        std::uint32_t sample_rate)
{
    const std::size_t frame = static_cast<std::size_t>(sample_rate) * 40 / 1000;
    const auto hop_in = static_cast<std::size_t>(static_cast<double>(frame) * 0.3);
    if (hop_in == 0 || samples.size() < frame)
        return {samples.begin(), samples.end()};
    const auto hop_out = std::max<std::size_t>(1, std::lrint(static_cast<double>(hop_in) / speed));
    const std::size_t reach = hop_in * 2 / 3; // finds the next wave of a voice down to 62 Hz
    const std::size_t frames = (samples.size() - frame) / hop_in;
    const std::size_t seam =
        hop_out < frame ? std::min(frame, std::max(std::min(frame - hop_out, hop_out), hop_in)) : frame / 2;

    // Only the frame that later ones still overlap is held as numbers with a fraction.
    const std::vector<double> window = hann_window(frame);
    std::vector<double> sum(frame), weight(frame), nearby(2 * reach + frame + LANES * ROWS);
    std::vector<std::int16_t> stretched;
    stretched.reserve(frame + frames * hop_out);
    for (std::size_t k = 0; k <= frames; ++k) {
        const std::size_t in = k * hop_in, first = in - std::min(in, reach),
                          last = std::min(in + reach, samples.size() - frame);
        std::copy(samples.begin() + first, samples.begin() + last + frame, nearby.begin());
        std::size_t from = in - first;
        if (k > 0 && seam > 16)
            from = best_match(std::span(sum).first(seam), nearby, last - first, from);
        for (std::size_t i = 0; i < frame; ++i) {
            sum[i] += nearby[from + i] * window[i];
            weight[i] += window[i];
        }
        const std::size_t finished = k < frames ? std::min(hop_out, frame) : frame;
        for (std::size_t i = 0; i < finished; ++i)
            stretched.push_back(saturate<std::int16_t>(sum[i] / std::max(weight[i], LEAST_WEIGHT)));
        for (std::vector<double>* held : {&sum, &weight})
            std::fill(std::shift_left(held->begin(), held->end(), finished), held->end(), 0);
    }
    return stretched;
}
