#include "voices/reference_audio.h"

#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "media/ffmpeg.h"
#include "media/wav.h"

namespace {

constexpr std::uint64_t MOST_SECONDS = 15;

// A file that nobody else can have put a link in place of: the system's temporary folder is everybody's.
Result<fs::path> make_private_folder()
{
    std::string name = fs::temp_directory_path() / "lumastra-voice-XXXXXX";
    if (!::mkdtemp(name.data()))
        return failure("Failed to create temp dir: {}", system_error(errno));
    return fs::path(name);
}

Result<ReferenceAudio> read_beginning(const fs::path& file, std::string_view tag, const char* log)
{
    Result<WavReader> reader = WavReader::open(file);
    if (!reader)
        return failure("Failed to open WAV file {}: {}", file.string(), reader.error());
    const auto [channels, rate, bits, kind] = reader->format();
    if (channels == 0 || rate == 0)
        return failure("Invalid WAV: {} channels at {}Hz", channels, rate);
    log_info(log, "[{}] Reference audio: {}, {}Hz, {} channels, {} frames", tag, file.string(), rate,
             channels, reader->frames());
    if (reader->frames() > MOST_SECONDS * rate)
        log_info(log, "[{}] Truncating reference: {:.1f}s -> 15.0s", tag,
                 static_cast<double>(reader->frames()) / rate);
    std::vector<float> samples = TRY(reader->read_mono(0, std::min(reader->frames(), MOST_SECONDS * rate)));
    if (samples.empty())
        return failure("Reference audio is empty: {}", file.string());
    return ReferenceAudio{std::move(samples), rate};
}

}

Result<ReferenceAudio> load_reference_audio(const fs::path& file, std::uint32_t converted_rate,
                                            std::string_view tag, const char* log, std::stop_token stop)
{
    if (to_lower(file.extension().string()) == ".wav")
        return read_beginning(file, tag, log);
    log_info(log, "[{}] Converting {} to WAV via ffmpeg", tag, file.string());
    const StagingGuard folder(TRY(make_private_folder()));
    const fs::path wav = folder.path() / "reference.wav";
    Result<std::string> converted = run_ffmpeg(
        {"-i", ffmpeg_file(file), "-ar", std::to_string(converted_rate), "-ac", "1", "-y", wav.string()},
        ffmpeg_timeout_secs(file), stop);
    if (!converted) {
        log_warn(log, "[{}] {}", tag, converted.error());
        return failure("ffmpeg conversion failed for {}", file.string());
    }
    return read_beginning(wav, tag, log);
}

void highpass_80hz(std::span<float> samples, std::uint32_t sample_rate)
{
    if (sample_rate <= 160)
        return;
    const double angle = 502.6548245743669 / sample_rate; // 2 pi x 80 Hz
    const double cosine = std::cos(angle);
    for (double quality : {0.5412, 1.3066}) {
        const double alpha = std::sin(angle) / (2 * quality);
        const double a0 = 1 + alpha;
        const double b0 = (1 + cosine) / 2 / a0, b1 = -(1 + cosine) / a0;
        const double a1 = -2 * cosine / a0, a2 = (1 - alpha) / a0;
        double x1 = 0, x2 = 0, y1 = 0, y2 = 0;
        for (float& sample : samples) {
            const double x = sample;
            const double y = b0 * x + b1 * x1 + b0 * x2 - a1 * y1 - a2 * y2;
            x2 = std::exchange(x1, x);
            y2 = std::exchange(y1, y);
            sample = static_cast<float>(y);
        }
    }
}

void normalize_peak(std::span<float> samples)
{
    float peak = 0;
    for (float sample : samples)
        peak = std::max(peak, std::abs(sample)); // one that is no number changes nothing
    if (!(peak > 1e-8f))
        return;
    const float gain = 0.70794576f / peak;
    for (float& sample : samples)
        sample *= gain;
}
