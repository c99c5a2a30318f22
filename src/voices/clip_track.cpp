#include "voices/clip_track.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "media/wav.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";

enum class Fade { In, Out };

// Half a turn, from 1 to -1.
std::vector<double> cosine(std::size_t length)
{
    std::vector<double> turn(length);
    for (std::size_t i = 0; i < length; ++i)
        turn[i] = std::cos(std::numbers::pi * static_cast<double>(i) / static_cast<double>(length));
    return turn;
}

// A raised cosine: `turn`, or one as long as a clip that is shorter.
void fade(std::span<std::int16_t> clip, Fade direction, std::span<const double> turn)
{
    if (clip.size() < turn.size())
        return fade(clip, direction, cosine(clip.size()));
    std::span<std::int16_t> faded = direction == Fade::In ? clip.first(turn.size()) : clip.last(turn.size());
    for (std::size_t i = 0; i < turn.size(); ++i)
        faded[i] =
            saturate<std::int16_t>(faded[i] * (direction == Fade::In ? 1 - turn[i] : turn[i] + 1) * 0.5);
}

Result<> write_silence(WavWriter& track, std::uint64_t samples)
{
    static constexpr std::int16_t SILENCE[16384] = {};
    for (; samples > 0; samples -= std::min<std::uint64_t>(samples, std::size(SILENCE)))
        TRY(track.write(std::span(SILENCE).first(std::min<std::uint64_t>(samples, std::size(SILENCE)))));
    return {};
}

std::chrono::milliseconds to_milliseconds(std::uint64_t samples, std::uint32_t sample_rate)
{
    return std::chrono::milliseconds(samples * 1000 / sample_rate);
}

fs::path adjusted_srt_path(const fs::path& subtitles)
{
    std::string name = subtitles.filename().string();
    std::size_t ending = name.rfind(".srt");
    return subtitles.parent_path() / name.insert(std::min(ending, name.size()), "_adjusted");
}

}

std::vector<PlacedClip> place_clips(std::span<const ClipTiming> clips, std::uint32_t sample_rate,
                                    std::vector<DroppedCue>& dropped)
{
    std::vector<PlacedClip> placed;
    std::uint64_t free_from = 0;
    for (const ClipTiming& clip : clips) {
        Result<WavReader> wav = WavReader::open(clip.path);
        if (wav && wav->frames_present() < wav->frames())
            wav = failure("the file ends too early");
        if (!wav) {
            log_warn(LOG, "[TtsShared] Clip of cue {} left out: {}: {}", clip.index, clip.path.string(),
                     wav.error());
            dropped.push_back({clip.index, fmt::format("its clip cannot be read: {}", wav.error())});
            continue;
        }
        std::uint64_t wanted = saturate<std::uint64_t>(std::round(clip.start * sample_rate));
        placed.push_back({&clip, std::max(free_from, wanted), wav->frames()});
        free_from = placed.back().start + placed.back().length;
    }
    return placed;
}

Result<> concat_clips_to_track(std::span<const PlacedClip> clips, const fs::path& track,
                               std::uint32_t sample_rate)
{
    WavWriter writer = TRY(WavWriter::create(track, {.sample_rate = sample_rate}));
    const std::vector<double> turn = cosine(sample_rate / 100); // longer ones swallow consonants
    std::uint64_t written = 0;
    auto write = [&]() -> Result<> {
        for (const PlacedClip& placed : clips) {
            if (placed.length == 0)
                continue;
            std::vector<std::int16_t> samples = TRY(read_wav_samples(placed.clip->path)).samples;
            if (&placed != &clips.front())
                fade(samples, Fade::In, turn);
            if (&placed != &clips.back())
                fade(samples, Fade::Out, turn);
            TRY(write_silence(writer, placed.start - written));
            TRY(writer.write(samples));
            written = placed.start + samples.size();
        }
        return {};
    };
    if (Result<> done = write(); !done)
        return failure("Failed to write sample: {}", done.error());
    TRY(writer.finish());
    log_info(LOG, "[TtsShared] Concatenated {} clips -> {} samples ({:.2f}s)", clips.size(), written,
             static_cast<double>(written) / sample_rate);
    return {};
}

Result<fs::path> write_adjusted_srt(const fs::path& subtitles, std::span<const SrtCue> heard)
{
    fs::path adjusted = adjusted_srt_path(subtitles);
    if (Result<> written = write_srt_file(adjusted, heard); !written)
        return failure("Failed to write adjusted SRT: {}", written.error());
    log_info(LOG, "[TtsShared] Generated adjusted SRT: {}", adjusted.string());
    return adjusted;
}

Result<fs::path> write_adjusted_srt(const fs::path& subtitles, std::span<const SrtCue> cues,
                                    std::span<const PlacedClip> clips, std::uint32_t sample_rate)
{
    std::vector<SrtCue> heard;
    for (const PlacedClip& placed : clips) {
        auto cue = std::ranges::find(cues, placed.clip->index, &SrtCue::index);
        heard.push_back({.index = placed.clip->index,
                         .start = to_milliseconds(placed.start, sample_rate),
                         .end = to_milliseconds(placed.start + placed.length, sample_rate),
                         .text = cue == cues.end() ? "" : cue->text});
    }
    return write_adjusted_srt(subtitles, heard);
}
