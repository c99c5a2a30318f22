#include "speakers/gender_native.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "media/audio.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::gender_native";
constexpr std::uint32_t ANALYSIS_RATE = 16000;
constexpr double LONGEST_STRETCH = 10; // seconds
constexpr std::size_t FEWEST_SAMPLES = 1600;
constexpr std::size_t FEWEST_VOICED_FRAMES = 5;

constexpr double LOWEST_F0 = 60, HIGHEST_F0 = 400; // Hz
constexpr double FEMALE_ABOVE = 165;               // Hz

constexpr float SILENT_BELOW = 0.01F; // root mean square of a frame
constexpr float VOICED_FROM = 0.3F;   // how alike a frame must be to itself one period later
// A multiple of the true period fits as well as the period itself: only a clearly better one replaces it.
constexpr float CLEARLY_BETTER = 1.1F;

using Complex = std::complex<float>;

class FourierTransform
{
public:
    explicit FourierTransform(std::size_t size) : m_turns(size / 2), m_places(size) // a power of two
    {
        for (std::size_t i = 0; i < m_turns.size(); i++)
            m_turns[i] = Complex(
                std::polar(1.0, -2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(size)));
        for (std::size_t i = 1; i < size; i++)
            m_places[i] = m_places[i / 2] / 2 + (i % 2) * size / 2; // the bits of i, backwards
    }
    std::size_t size() const { return m_places.size(); }

    void run(std::span<Complex> values) const
    {
        for (std::size_t i = 0; i < size(); i++)
            if (i < m_places[i])
                std::swap(values[i], values[m_places[i]]);
        for (std::size_t half = 1; half < size(); half *= 2)
            for (std::size_t begin = 0; begin < size(); begin += 2 * half)
                for (std::size_t i = begin; i < begin + half; i++) {
                    Complex other = values[i + half] * m_turns[(i - begin) * (size() / 2 / half)];
                    values[i + half] = values[i] - other;
                    values[i] += other;
                }
    }

private:
    std::vector<Complex> m_turns;
    std::vector<std::size_t> m_places;
};

// Finds the pitch of one frame: the shift by which it is most like itself.
class PitchFinder
{
public:
    explicit PitchFinder(std::uint32_t sample_rate)
        : m_rate(sample_rate), m_frame(std::size_t{sample_rate} * 40 / 1000),
          m_transform(std::bit_ceil(std::max<std::size_t>(2 * m_frame, 2))), m_buffer(m_transform.size()),
          m_shortest_lag(static_cast<std::size_t>(sample_rate / HIGHEST_F0)),
          m_longest_lag(
              std::min(m_transform.size() / 2 - 1, static_cast<std::size_t>(sample_rate / LOWEST_F0)))
    {}
    std::size_t frame_length() const { return m_frame; }

    // In Hz; nothing for silence and for sounds without a pitch.
    std::optional<double> find(std::span<const float> frame)
    {
        float energy = 0, peak = 0;
        for (float sample : frame) {
            energy += sample * sample;
            peak = std::max(peak, std::abs(sample));
        }
        if (std::sqrt(energy / static_cast<float>(frame.size())) < SILENT_BELOW)
            return {};
        correlate(frame, peak);

        float best = -std::numeric_limits<float>::infinity();
        std::size_t best_lag = m_shortest_lag;
        for (std::size_t lag = m_shortest_lag; lag <= m_longest_lag; lag++) {
            // The further the shift, the less of the frame still lies over itself.
            float overlap = 1 - static_cast<float>(lag) / static_cast<float>(m_frame);
            if (overlap <= 0)
                break;
            float likeness = m_buffer[lag].real() / overlap;
            if (likeness > best * CLEARLY_BETTER) {
                best = likeness;
                best_lag = lag;
            }
        }
        if (best_lag == 0 || best < VOICED_FROM * m_buffer[0].real())
            return {};
        double f0 = m_rate / static_cast<double>(best_lag);
        return f0 >= LOWEST_F0 && f0 <= HIGHEST_F0 ? std::optional(f0) : std::nullopt;
    }

private:
    // Leaves in the buffer how alike the frame is to itself, by shift.
    void correlate(std::span<const float> frame, float peak)
    {
        std::ranges::fill(m_buffer, Complex());
        std::ranges::transform(frame, m_buffer.begin(), [&](float sample) { return Complex(sample / peak); });
        m_transform.run(m_buffer);
        for (Complex& value : m_buffer)
            value = std::norm(value);
        m_transform.run(m_buffer); // of a power spectrum, the way back is the way there
    }

    double m_rate;
    std::size_t m_frame;
    FourierTransform m_transform; // at least two frames long, so that the end does not meet the beginning
    std::vector<Complex> m_buffer;
    std::size_t m_shortest_lag, m_longest_lag;
};

std::span<const float> middle_of(std::span<const float> samples, std::uint32_t sample_rate)
{
    const double duration = static_cast<double>(samples.size()) / sample_rate;
    const double taken = std::min(duration, LONGEST_STRETCH);
    auto begin = saturate<std::size_t>((duration - taken) * 0.5 * sample_rate);
    auto count = saturate<std::size_t>(taken * sample_rate);
    return samples.subspan(begin, std::min(count, samples.size() - begin));
}

std::vector<double> find_pitches(std::span<const float> samples, std::uint32_t sample_rate)
{
    const float mean =
        std::accumulate(samples.begin(), samples.end(), 0.0F) / static_cast<float>(samples.size());
    std::vector<float> centred(samples.begin(), samples.end());
    for (float& sample : centred)
        sample -= mean;

    PitchFinder finder(sample_rate);
    const std::size_t length = finder.frame_length();
    const std::size_t hop = std::max<std::size_t>(std::size_t{sample_rate} * 20 / 1000, 1);
    const std::size_t frames = centred.size() > length ? (centred.size() - length) / hop : 0;
    std::vector<double> pitches;
    for (std::size_t i = 0; i < frames; i++)
        if (auto f0 = finder.find(std::span(centred).subspan(i * hop, length)))
            pitches.push_back(*f0);
    return pitches;
}

void log_missing(const fs::path& audio)
{
    log_warn(LOG, "[GenderNative] File not found: {}", audio);
}

}

std::string_view gender_text(Gender gender)
{
    constexpr std::string_view TEXTS[] = {"unknown", "female", "male"};
    return TEXTS[static_cast<std::size_t>(gender)];
}

GenderEstimate estimate_gender(std::span<const float> samples, std::uint32_t sample_rate,
                               std::string_view label)
{
    if (samples.empty() || sample_rate == 0)
        return {};
    std::span<const float> stretch = middle_of(samples, sample_rate);
    if (stretch.size() < FEWEST_SAMPLES) {
        log_warn(LOG, "[GenderNative] Audio too short ({:.2f}s): {}",
                 static_cast<double>(samples.size()) / sample_rate, label);
        return {};
    }
    std::vector<double> pitches = find_pitches(stretch, sample_rate);
    if (pitches.size() < FEWEST_VOICED_FRAMES) {
        log_warn(LOG, "[GenderNative] Too few valid F0 frames ({}) from {}", pitches.size(), label);
        return {};
    }
    std::ranges::sort(pitches);
    const std::size_t middle = pitches.size() / 2;
    const double median =
        pitches.size() % 2 == 1 ? pitches[middle] : (pitches[middle - 1] + pitches[middle]) * 0.5;
    const Gender gender = median > FEMALE_ABOVE ? Gender::Female : Gender::Male;
    log_info(LOG, "[GenderNative] {} → {} (median F0={:.1f} Hz, {} valid frames, range={:.1f}-{:.1f} Hz)",
             label, gender_text(gender), median, pitches.size(), pitches.front(), pitches.back());
    return {gender, median};
}

Result<GenderAudio> load_gender_audio(const fs::path& audio, std::stop_token stop)
{
    if (!path_exists(audio)) {
        log_missing(audio);
        return GenderAudio{};
    }
    std::vector<float> samples = TRY(load_analysis_row(audio, ANALYSIS_RATE, stop));
    return GenderAudio{std::move(samples), ANALYSIS_RATE};
}

std::vector<GenderEstimate>
detect_gender_per_segment(const GenderAudio& audio, std::span<const SoundSpan> segments, std::stop_token stop)
{
    std::vector<GenderEstimate> genders;
    for (std::size_t i = 0; i < segments.size(); i++) {
        auto [start, end] = segments[i];
        auto first = saturate<std::size_t>(start * audio.sample_rate);
        auto last = std::min(saturate<std::size_t>(end * audio.sample_rate), audio.samples.size());
        genders.emplace_back();
        if (first < last && last - first >= FEWEST_SAMPLES && !stop.stop_requested())
            genders.back() =
                estimate_gender(std::span(audio.samples).subspan(first, last - first), audio.sample_rate,
                                fmt::format("seg_{}({:.1f}-{:.1f}s)", i, start, end));
    }
    return genders;
}

Result<std::vector<GenderEstimate>>
detect_segment_genders(const fs::path& audio, std::span<const SoundSpan> segments, std::stop_token stop)
{
    if (segments.empty() && path_exists(audio))
        return std::vector<GenderEstimate>();
    GenderAudio sound = TRY(load_gender_audio(audio, stop));
    return detect_gender_per_segment(sound, segments, stop);
}

Result<GenderEstimate> detect_file_gender(const fs::path& audio, std::stop_token stop)
{
    if (!path_exists(audio)) {
        log_missing(audio);
        return GenderEstimate{};
    }
    std::vector<float> samples = TRY(load_audio_mono_f32(audio, ANALYSIS_RATE, stop));
    return estimate_gender(samples, ANALYSIS_RATE, audio.filename().string());
}
