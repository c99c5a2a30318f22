#include "voices/time_stretch.h"

#include <algorithm>
#include <cmath>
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

// The place in [first, last] whose samples continue `heard` best.
std::size_t best_match(std::span<const double> heard, std::span<const double> samples, std::size_t first,
                       std::size_t last, std::size_t fallback)
{
    double best_score = -1e9;
    std::size_t best = fallback;
    for (std::size_t candidate = first; candidate <= last; ++candidate) {
        double score = 0;
        for (std::size_t i = 0; i < heard.size(); ++i)
            score += heard[i] * samples[candidate + i];
        if (score > best_score) {
            best_score = score;
            best = candidate;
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
    const std::size_t reach = hop_in / 2;
    const std::size_t frames = (samples.size() - frame) / hop_in;
    const std::size_t seam =
        hop_out < frame ? std::min(frame, std::max(std::min(frame - hop_out, hop_out), hop_in)) : frame / 2;

    const std::vector<double> source(samples.begin(), samples.end()), window = hann_window(frame);
    std::vector<double> sum(frame + frames * hop_out), weight(sum.size());
    for (std::size_t k = 0; k <= frames; ++k) {
        const std::size_t in = k * hop_in, out = k * hop_out;
        std::size_t from = in;
        if (k > 0 && seam > 16)
            from = best_match(std::span(sum).subspan(out, seam), source, in - std::min(in, reach),
                              std::min(in + reach, samples.size() - frame), in);
        for (std::size_t i = 0; i < frame; ++i) {
            sum[out + i] += source[from + i] * window[i];
            weight[out + i] += window[i];
        }
    }
    std::vector<std::int16_t> stretched(sum.size());
    for (std::size_t i = 0; i < sum.size(); ++i)
        stretched[i] = saturate<std::int16_t>(sum[i] / std::max(weight[i], LEAST_WEIGHT));
    return stretched;
}
