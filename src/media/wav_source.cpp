#include "media/wav_source.h"

#include <cmath>

#include "base/log.h"
#include "base/numbers.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::wav_source";
constexpr std::size_t RESAMPLE_BLOCK = 131072; // output frames

// Output frame `frame` of `frames` lies here between the source's first frame and its last.
double source_position(std::uint64_t frame, std::uint64_t source_frames, std::uint64_t frames)
{
    double last = static_cast<double>(source_frames - 1);
    return static_cast<double>(frame) * last / static_cast<double>(std::max<std::uint64_t>(frames - 1, 1));
}

// The mean of every second channel from `first` on: left is 0, 2, 4..., right is 1, 3, 5...
float fold(std::span<const float> frame, std::size_t first)
{
    if (frame.size() == 1)
        return frame[0];
    float sum = 0, count = 0;
    for (std::size_t channel = first; channel < frame.size(); channel += 2, count++)
        sum += frame[channel];
    return sum / count;
}

}

Result<WavSource> WavSource::open(const fs::path& file)
{
    Result<WavReader> reader = WavReader::open(file);
    if (!reader)
        return failure("Failed to open WAV '{}': {}", file.string(), reader.error());
    const WavFormat& format = reader->format();
    if (format.channels == 0)
        return failure("WAV has 0 channels");
    if (format.sample_rate == 0)
        return failure("Failed to open WAV '{}': the sample rate is 0", file.string());
    WavSource source(*reader);
    source.m_frames = reader->frames();
    if (format.sample_rate == SAMPLE_RATE)
        return source;

    if (reader->frames() == 0)
        return failure("Audio has 0 samples");
    source.m_frames = saturate<std::uint64_t>(
        std::round(static_cast<double>(reader->frames()) * SAMPLE_RATE / format.sample_rate));
    if (source.m_frames == 0)
        return failure("Audio too short after resampling");
    log_info(LOG, "[WavSource] Resampling: {}Hz -> {}Hz ({} -> {} frames)", format.sample_rate, SAMPLE_RATE,
             reader->frames(), source.m_frames);
    return source;
}

Result<> WavSource::read(std::uint64_t position, std::span<float> left, std::span<float> right) const
{
    if (left.empty())
        return {};
    if (position > m_frames || left.size() > m_frames - position)
        return failure("WavSource::read out of range: {} frames at {}, track has {}", left.size(), position,
                       m_frames);
    if (m_reader.format().sample_rate == SAMPLE_RATE)
        return read_source_frames(position, left, right);
    for (std::size_t done = 0; done < left.size(); done += RESAMPLE_BLOCK) {
        std::size_t count = std::min(RESAMPLE_BLOCK, left.size() - done);
        TRY(read_resampled(position + done, left.subspan(done, count), right.subspan(done, count)));
    }
    return {};
}

// Draws lines between the source's frames.
Result<> WavSource::read_resampled(std::uint64_t position, std::span<float> left,
                                   std::span<float> right) const
{
    const std::uint64_t source_frames = m_reader.frames(), last = source_frames - 1;
    auto frame_before = [&](std::uint64_t frame) {
        return std::min(static_cast<std::uint64_t>(source_position(frame, source_frames, m_frames)), last);
    };
    const std::uint64_t first = frame_before(position);
    const std::uint64_t end = std::min(frame_before(position + left.size() - 1) + 1, last) + 1;
    std::vector<float> source_left(end - first), source_right(end - first);
    TRY(read_source_frames(first, source_left, source_right));

    for (std::size_t index = 0; index < left.size(); index++) {
        double place = source_position(position + index, source_frames, m_frames);
        double before = std::floor(place);
        auto part = static_cast<float>(place - before);
        std::uint64_t from = std::min(static_cast<std::uint64_t>(before), last) - first;
        std::uint64_t to = std::min(static_cast<std::uint64_t>(before) + 1, last) - first;
        left[index] = (source_left[to] - source_left[from]) * part + source_left[from];
        right[index] = (source_right[to] - source_right[from]) * part + source_right[from];
    }
    return {};
}

Result<> WavSource::read_source_frames(std::uint64_t position, std::span<float> left,
                                       std::span<float> right) const
{
    const WavFormat& format = m_reader.format();
    std::vector<float> frames(left.size() * format.channels);
    Result<> got = format.kind == SampleKind::Integer && format.bits_per_sample == 16
                       ? m_reader.read(position, frames)
                       : failure("not a 16-bit file");
    if (!got)
        return failure("WAV sample error at frame {}: {}", position, got.error());
    for (std::size_t index = 0; index < left.size(); index++) {
        std::span<const float> frame(frames.data() + index * format.channels, format.channels);
        left[index] = fold(frame, 0);
        right[index] = fold(frame, 1);
    }
    return {};
}
