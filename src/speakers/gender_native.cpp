#include "speakers/gender_native.h"

#include <algorithm>
#include <cmath>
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

// Finds the pitch of one frame: the shift by which it is most like itself.
class PitchFinder
{
public:
    explicit PitchFinder(std::uint32_t sample_rate)
        : m_rate(sample_rate), m_frame(std::size_t{sample_rate} * 40 / 1000),
          m_shortest_lag(static_cast<std::size_t>(sample_rate / HIGHEST_F0)),
          m_longest_lag(static_cast<std::size_t>(sample_rate / LOWEST_F0))
    {}
    std::size_t frame_length() const { return m_frame; }

    // In Hz; nothing for silence and for sounds without a pitch.
    std::optional<double> find(std::span<const float> frame) const
    {
        const float energy = likeness_to_itself(frame, 0);
        if (std::sqrt(energy / static_cast<float>(frame.size())) < SILENT_BELOW)
            return {};

        float best = -std::numeric_limits<float>::infinity();
        std::size_t best_lag = m_shortest_lag;
        for (std::size_t lag = m_shortest_lag; lag <= m_longest_lag; lag++) {
            // The further the shift, the less of the frame still lies over itself.
            float overlap = 1 - static_cast<float>(lag) / static_cast<float>(m_frame);
            if (overlap <= 0)
                break;
            float likeness = likeness_to_itself(frame, lag) / overlap;
            if (likeness > best * CLEARLY_BETTER) {
                best = likeness;
                best_lag = lag;
            }
        }
        if (best_lag == 0 || best < VOICED_FROM * energy)
            return {};
        double f0 = m_rate / static_cast<double>(best_lag);
        return f0 >= LOWEST_F0 && f0 <= HIGHEST_F0 ? std::optional(f0) : std::nullopt;
    }

private:
    static float likeness_to_itself(std::span<const float> frame, std::size_t lag)
    {
        return std::inner_product(frame.begin() + static_cast<std::ptrdiff_t>(lag), frame.end(),
                                  frame.begin(), 0.0F);
    }

    double m_rate;
    std::size_t m_frame;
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
