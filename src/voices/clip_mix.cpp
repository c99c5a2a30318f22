/*
 * Mixes the clips of several speakers into one track. `take_turns` settles when each clip starts,
 * so it has to run before `heard_lines` and `merge_clips_with_timing`, which read those starts.
 * `level_speakers` leaves the sound files alone and just sets `gain`, which the merge applies, so
 * it too belongs before the merge. The merge works out each clip's place in frames of the track,
 * then adds up and writes one band after another.
 */
#include "voices/clip_mix.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/error_text.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/time.h"
#include "media/resample.h"
#include "media/wav.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";
constexpr const char* MIX_LOG = "lumastra_lib::ffmpeg::audio";

constexpr std::uint64_t BAND = 441000; // frames of the track at a time
constexpr std::uint32_t USUAL_RATE = 22050;
// As shares of full scale, except the last, which is a factor of about 6 dB.
constexpr double SILENT = 1e-6, HIGHEST_PEAK = 0.97, MOST_GAIN = 2;

struct Level {
    double square_sum = 0, peak = 0;
    std::uint64_t samples = 0;

    // Needs at least one sample, or it would divide zero by zero.
    double rms() const { return std::sqrt(square_sum / static_cast<double>(samples)); }
};

Result<std::vector<float>> read_clip(const std::filesystem::path& file)
{
    WavReader wav = TRY(WavReader::open(file));
    return wav.read_mono(0, wav.frames());
}

// Gathers one level for each speaker over all their clips, so a long clip weighs more than a short
// one. A clip that cannot be read is logged and left out, and the others still count.
std::map<std::string, Level> measure_speakers(std::span<const SpeakerClip> clips)
{
    std::map<std::string, Level> levels;
    for (const SpeakerClip& clip : clips) {
        Result<std::vector<float>> samples = read_clip(clip.file);
        if (!samples) {
            log_warn(LOG, "[Pipeline] Loudness leveling: failed to read clip {}: {}", clip.file,
                     samples.error());
            continue;
        }
        Level& level = levels[clip.speaker];
        for (double sample : *samples) {
            level.square_sum += sample * sample;
            level.peak = std::max(level.peak, std::abs(sample));
        }
        level.samples += samples->size();
    }
    // A speaker whose clips are all empty has no level; the NaN from `rms` would spoil the
    // comparison.
    std::erase_if(levels, [](const auto& each) { return each.second.samples == 0; });
    return levels;
}

// A clip with its place on the track, in frames of the track. The file is open only while it is read: a film
// has more lines than a process may have files.
struct PlacedItem {
    // Points into the caller's clips, which must stay in place while the items are used.
    const SpeakerClip* clip;
    std::uint64_t start = 0, length = 0;

    // It rises and falls within 10 ms: a clip that begins or ends in speech would click.
    float gain_at(std::uint64_t frame, std::uint32_t track_rate) const
    {
        // Counts to the nearer end of the clip. At 22050 Hz the fade is 220 frames: frame 0 and
        // the last one are silent, and frame 110 has half the gain. A clip shorter than two fades
        // does not reach its full gain. `frame` must be below `length`, or the subtraction wraps
        // round.
        const std::uint64_t from_end = std::min(frame, length - 1 - frame), fade = track_rate / 100;
        return from_end < fade ? clip->gain * static_cast<float>(from_end) / static_cast<float>(fade)
                               : clip->gain;
    }

    // `first` and `count` are in frames of the track and must lie within `length`.
    Result<std::vector<float>> read(std::uint64_t first, std::uint64_t count, std::uint32_t track_rate) const
    {
        const WavReader wav = TRY(WavReader::open(clip->file));
        if (wav.format().sample_rate == track_rate)
            return wav.read_mono(first, count);
        // Engines speak at rates of their own. A clip is short.
        std::vector<float> all = TRY(wav.read_mono(0, wav.frames()));
        // The whole clip is converted before the part is cut out. Converting band by band would
        // leave the filter without its neighbours at each seam.
        all = resample_sinc(all, wav.format().sample_rate, track_rate);
        // The converter's length may differ a little from the one worked out in `place_items`.
        // Cutting or filling with silence makes them equal, so the slice below stays inside.
        all.resize(length);
        return std::vector(all.begin() + static_cast<std::ptrdiff_t>(first),
                           all.begin() + static_cast<std::ptrdiff_t>(first + count));
    }
};

Result<std::vector<PlacedItem>> place_items(std::span<const SpeakerClip> clips, std::uint32_t rate)
{
    std::vector<PlacedItem> items;
    for (const SpeakerClip& clip : clips) {
        Result<WavReader> wav = WavReader::open(clip.file);
        if (!wav)
            return failure("Failed to open clip {}: {}", clip.file.string(), wav.error());
        std::uint32_t own_rate = std::max(wav->format().sample_rate, 1u);
        // Rounds up, so a last partial frame has room: 1001 frames at 44100 Hz become 501 at 22050
        // Hz. At equal rates this gives the exact frame count, which `read` relies on when it
        // takes frames straight from the file.
        std::uint64_t length = (wav->frames() * rate + own_rate - 1) / own_rate;
        items.push_back({&clip, saturate<std::uint64_t>(clip.start * rate), length});
    }
    return items;
}

}

// A speaker's clip that would begin too early is moved to the end of their previous one. If A
// speaks from 0 to 3 s, A's next clip at 2 s moves to 3 s, while B's at 2 s stays. Equal starts
// keep their order. The sorting is by the starts before the moves, so a moved clip can stand
// before one of another speaker that begins earlier.
void take_turns(std::vector<SpeakerClip>& clips)
{
    std::ranges::stable_sort(clips, {}, &SpeakerClip::start);
    std::map<std::string, double> free_from; // by speaker
    for (SpeakerClip& clip : clips) {
        // A speaker not seen before gets 0 here, so no clip starts before the track does.
        double& free = free_from[clip.speaker];
        clip.start = std::max(clip.start, free);
        free = clip.start + clip.seconds;
    }
}

std::vector<SrtCue> heard_lines(std::span<const SpeakerClip> clips)
{
    std::vector<SrtCue> lines;
    for (const SpeakerClip& clip : clips) {
        SrtCue& line = lines.emplace_back(clip.line);
        line.start = to_milliseconds(clip.start);
        line.end = to_milliseconds(clip.start + clip.seconds);
    }
    return lines;
}

void level_speakers(std::span<SpeakerClip> clips)
{
    std::map<std::string, Level> levels = measure_speakers(clips);
    // With one speaker there is nobody to be matched with.
    if (levels.size() < 2)
        return;
    double loudest = 0;
    for (const auto& [speaker, level] : levels)
        loudest = std::max(loudest, level.rms());
    for (const auto& [speaker, level] : levels) {
        // Leaves `gain` as it was. Dividing by such a level would give a huge or infinite ratio,
        // and the most that could be raised is noise.
        if (level.rms() <= SILENT) {
            log_warn(LOG, "[Pipeline] Loudness leveling: speaker {} has near-silent clips, skipping",
                     speaker);
            continue;
        }
        // The smallest of three limits wins: the loudest speaker's level, a peak of 0.97, and
        // double. With a loudest RMS of 0.2, a speaker at 0.05 with a peak of 0.6 would need 4 but
        // gets about 1.62. A peak above 0.97 makes the gain less than 1, even for the loudest.
        double gain = std::min({loudest / level.rms(), HIGHEST_PEAK / level.peak, MOST_GAIN});
        if (std::abs(gain - 1) <= 0.01)
            continue;
        log_info(LOG,
                 "[Pipeline] Loudness leveling: speaker {} RMS {:.2f} dBFS → gain {:.2f} dB (clip peak "
                 "{:.2f})",
                 speaker, 20 * std::log10(level.rms()), 20 * std::log10(gain), level.peak);
        // The gain is set, not multiplied, and the levels come from the files, so a second run
        // gives the same result.
        for (SpeakerClip& clip : clips)
            if (clip.speaker == speaker)
                clip.gain = static_cast<float>(gain);
    }
}

Result<> merge_clips_with_timing(std::span<const SpeakerClip> clips, const std::filesystem::path& track)
{
    if (clips.empty())
        return coded_failure("ERR_PIPELINE_FAILED", "No clips to merge");
    const std::uint32_t rate = read_wav_sample_rate(clips.front().file).value_or(USUAL_RATE);
    const std::vector<PlacedItem> items = TRY(place_items(clips, rate));
    std::uint64_t length = 0;
    // The track ends with the clip that ends last, which need not be the last in the list.
    for (const PlacedItem& item : items)
        length = std::max(length, item.start + item.length);
    if (length == 0)
        return failure("All clips empty, nothing to merge");

    // Created after the checks above, so clips that cannot be opened or are all empty leave no new
    // track behind.
    WavWriter writer = TRY(WavWriter::create(track, {.sample_rate = rate}));
    for (std::uint64_t begin = 0; begin < length; begin += BAND) {
        const std::uint64_t end = std::min(begin + BAND, length);
        std::vector<float> band(end - begin);
        for (const PlacedItem& item : items) {
            // Finds the part of the clip that falls into this band. A clip of 5000 frames at
            // 440000 gives its first 1000 to the first band and the other 4000 to the second.
            const std::uint64_t from = std::max(begin, item.start);
            const std::uint64_t to = std::min(end, item.start + item.length);
            // Without this, `to - from` would wrap round for a clip outside the band.
            if (from >= to)
                continue;
            Result<std::vector<float>> samples = item.read(from - item.start, to - from, rate);
            if (!samples)
                return failure("Failed to read clip {}: {}", item.clip->file.string(), samples.error());
            // Adding lets several voices sound at once. The gain goes by the frame within the
            // clip, not within the band, so a fade does not start anew at a band's edge.
            for (std::size_t i = 0; i < samples->size(); ++i)
                band[from - begin + i] += (*samples)[i] * item.gain_at(from - item.start + i, rate);
        }
        std::vector<std::int16_t> written(band.size());
        std::ranges::transform(band, written.begin(), [](float sample) {
            // Voices together can pass full scale: 0.8 and 0.7 make 1.5, which is cut to 1 and
            // written as 32767. Without the clamp the number would not fit into 16 bits.
            return static_cast<std::int16_t>(std::lround(std::clamp(sample, -1.f, 1.f) * 32767));
        });
        if (Result<> done = writer.write(std::span<const std::int16_t>(written)); !done)
            return failure("Failed to write output WAV: {}", done.error());
    }
    TRY(writer.finish());
    log_info(MIX_LOG, "[MergeClipsWithTiming] Placed {} clips on {:.2f}s timeline ({}Hz) → {}", items.size(),
             static_cast<double>(length) / rate, rate, track);
    return {};
}
