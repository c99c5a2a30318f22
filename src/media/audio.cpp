/*
 * Turns media into WAV files or mono float samples, and measures and changes the level of sound,
 * with ffmpeg doing nearly all the work. Extracting and decoding to a WAV go to a staging path
 * first, which is renamed over the target only after the checks; the level functions write
 * straight to the path the caller gives. Loading samples tries the built-in WAV reader with its
 * resampler, then a pipe from ffmpeg. Normalizing takes two runs: one measures the loudness, the
 * next applies the difference as a single fixed gain with a limiter behind it.
 */
#include "media/audio.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "media/probe.h"
#include "media/resample.h"
#include "media/wav.h"

using namespace std::chrono_literals;

namespace {

constexpr const char* LOG = "lumastra_lib::ffmpeg::audio";
constexpr const char* DIARIZE_LOG = "lumastra_lib::services::diarization_native";

// Silence where the sound begins late or has gaps: all that follows would come too early.
constexpr const char* KEEP_TIMES = "aresample=async=1:first_pts=0";
// With level=0 the filter does not raise the sound again after limiting, so the gain set before it
// holds. With latency=1 it makes up for its look-ahead, which would otherwise delay the sound.
constexpr const char* LIMITER = "alimiter=level=0:limit=1:latency=1";

}

Result<> extract_audio_wav(const fs::path& video, const fs::path& wav, const MediaProgress& progress,
                           std::stop_token stop)
{
    if (!path_exists(video)) {
        log_error(LOG, "[FFmpeg] Video file not found: {}", video.string());
        return coded_failure("ERR_FILE_NOT_FOUND", "Video file not found");
    }
    MediaInfo info = TRY(probe_media(video));
    TRY(demux_preflight(video, info, stop));
    // A bare file name has an empty parent path; made absolute, it names the current folder.
    if (Result<> made = make_folder(fs::absolute(wav).parent_path()); !made)
        return failure("Failed to create output directory: {}", made.error());

    if (!info.video && !info.has_audio)
        return coded_failure("ERR_MEDIA_UNREADABLE", "Neither sound nor pictures in {}", video.string());
    // Needs a known duration: a file with pictures, no sound and no known length passes both
    // checks and goes on to ffmpeg.
    if (info.duration && !info.has_audio)
        return coded_failure("ERR_NO_AUDIO", "The file has no audio track: {}", video.string());
    // 0 stands for an unknown length: the run then reports no percentage until its end, and the
    // limit below falls to its floor.
    double duration = info.duration.value_or(0);
    if (progress)
        progress(0, "Extracting audio");
    // ffmpeg writes here and not to the target, so a failed or cancelled run leaves an existing
    // WAV as it was.
    StagingGuard staged(staging_path_beside(wav, "wav"));
    // Twice the length, at least five minutes: 100 s of film get 300 s, 3600 s get 7200 s.
    std::chrono::seconds limit(std::max(std::llround(2 * duration), 300LL));
    // Mixed as integers, a film with six channels would lose more than half of its level, in case all of them
    // are loud at once; the limiter sees to that moment.
    const std::string stereo = fmt::format("{}:ochl=stereo:osf=flt,{}", KEEP_TIMES, LIMITER);
    std::vector<std::string> arguments = {"-y", "-i", ffmpeg_file(video), "-map", info.sound};
    arguments.insert(arguments.end(),
                     {"-af", stereo, "-ar", "44100", "-acodec", "pcm_s16le", ffmpeg_file(staged.path())});
    read_beside(arguments, info, "0:V:0");
    TRY(run_ffmpeg_with_progress(arguments, duration, progress, limit, stop));
    if (!path_exists(staged.path()))
        return coded_failure("ERR_PIPELINE_FAILED", "Audio extraction complete but output file not found");
    return rename_into_place(staged.path(), wav);
}

Result<> decode_to_wav(const fs::path& input, const fs::path& wav, std::stop_token stop)
{
    if (!path_exists(input))
        return coded_failure("ERR_FILE_NOT_FOUND", "Transcode input not found: {}", input.string());
    StagingGuard staged(staging_path_beside(wav, "wav"));
    // Neither a rate nor a channel count is asked for, so the WAV keeps those of the input, unlike
    // in extract_audio_wav.
    TRY(run_ffmpeg(
        {"-y", "-i", ffmpeg_file(input), "-vn", "-acodec", "pcm_s16le", ffmpeg_file(staged.path())},
        ffmpeg_timeout_secs(input), stop));
    // The header is read back because an exit code of 0 does not prove that sound was written. A
    // WAV that has a header but no data must not replace the target.
    std::optional<WavDataInfo> data = read_wav_data_info(staged.path());
    if (!data)
        return failure("ffmpeg returned no readable WAV while decoding {} for {}", input.string(),
                       wav.string());
    if (data->present_bytes == 0)
        return failure("ffmpeg decoded {} into a WAV with an empty data chunk at {}", input.string(),
                       wav.string());
    return rename_into_place(staged.path(), wav);
}

namespace {

// Frames that are read, mixed and resampled at a time.
constexpr std::uint64_t MONO_BLOCK = 65536;

// Reads, mixes and resamples block by block without starting ffmpeg. It may refuse what it does
// not handle, such as 24-bit samples or a file shorter than its header says, because
// load_audio_mono_f32 then turns to ffmpeg.
Result<std::vector<float>> read_wav_mono(const fs::path& file, std::uint32_t sample_rate,
                                         std::stop_token stop)
{
    Result<WavReader> reader = WavReader::open(file);
    if (!reader)
        return failure("Failed to open WAV '{}': {}", file.string(), reader.error());
    const WavFormat& format = reader->format();
    if (format.channels == 0)
        return failure("WAV '{}' has zero channels", file.string());
    // The rate is a divisor in the reservation below.
    if (format.sample_rate == 0)
        return failure("WAV '{}' has invalid sample rate (0 Hz)", file.string());
    if (format.bits_per_sample != 16 && format.bits_per_sample != 32)
        return failure("Unsupported bit depth: {}", format.bits_per_sample);
    if (reader->frames_present() < reader->frames())
        return failure("WAV sample error: the file ends too early");

    const std::uint64_t frames = reader->frames();
    // A file shorter than a block makes the block as short as itself, so nothing is padded. 100000
    // frames make a block of 65536 and one of 34464, which gets 31072 frames of silence when
    // resampled.
    const std::uint64_t block = frames > 0 ? std::min(frames, MONO_BLOCK) : MONO_BLOCK;
    std::optional<SincResampler> resampler;
    if (format.sample_rate != sample_rate)
        resampler.emplace(format.sample_rate, sample_rate);
    std::vector<float> samples;
    // The silence that fills the last block is resampled too, hence one block more than the file.
    // 100000 frames from 48000 to 16000 Hz reserve 165536 * 16000 / 48000 + 1 = 55179 samples.
    samples.reserve(resampler ? (frames + block) * sample_rate / format.sample_rate + 1 : frames);
    for (std::uint64_t at = 0; at < frames; at += block) {
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "cancelled");
        std::size_t count = std::min(block, frames - at);
        Result<std::vector<float>> mono = reader->read_mono(at, count);
        if (!mono)
            return failure("WAV sample error: {}", mono.error());
        if (!resampler) {
            samples.insert(samples.end(), mono->begin(), mono->end());
            continue;
        }
        mono->resize(block); // silence completes the last block
        resampler->process(*mono, samples);
    }
    if (resampler)
        resampler->finish(samples);
    return samples;
}

// Lets ffmpeg write raw floats into a pipe and gathers them in memory, with no file between. Both
// callbacks share `errors`: the output side reads the duration from what the error side has
// collected so far.
Result<std::vector<float>> decode_mono(const fs::path& file, std::uint32_t sample_rate, std::stop_token stop)
{
    // The head of the error output is kept, not its end, because ffmpeg describes its input there.
    constexpr std::size_t KEPT_ERRORS = 1 << 20;
    // A cap on the reservation, not on the sound: a file that claims an absurd length cannot claim
    // the memory for it, and a recording of more than two hours just makes the vector grow.
    constexpr double LONGEST_RESERVED = 7200;
    std::vector<float> samples;
    std::size_t bytes = 0;
    std::string errors;
    ProcessWatch watch;
    watch.errors = [&](std::string_view piece) {
        // Takes only what still fits: with 1048570 bytes kept, a piece of 20 adds 6. Once full,
        // the count is 0 and further text is dropped.
        errors.append(piece.substr(0, KEPT_ERRORS - std::min(KEPT_ERRORS, errors.size())));
    };
    watch.output = [&](std::string_view piece) {
        if (bytes == 0) { // by now ffmpeg has described the file
            double duration = parse_media_info(errors).duration.value_or(0);
            samples.reserve(static_cast<std::size_t>(std::min(duration, LONGEST_RESERVED) * sample_rate));
        }
        // A piece may end inside a sample; the next one completes it.
        samples.resize((bytes + piece.size() + sizeof(float) - 1) / sizeof(float));
        // `bytes` tells where to go on, not the size of the vector, which is rounded up. Pieces of
        // 6 and 2 bytes both leave room for 2 floats, and the second piece fills bytes 6 and 7.
        // The bytes are taken as they are, so f32le must be the machine's own order.
        std::memcpy(reinterpret_cast<char*>(samples.data()) + bytes, piece.data(), piece.size());
        bytes += piece.size();
    };
    Result<ProcessResult> run = run_process(
        ffmpeg_process({"-y", "-i", ffmpeg_file(file), "-vn", "-af", KEEP_TIMES, "-ac", "1", "-ar",
                        fmt::format("{}", sample_rate), "-f", "f32le", "-acodec", "pcm_f32le", "pipe:1"}),
        stop, watch);
    if (!run)
        return ffmpeg_missing(run.error());
    // Only a run that failed counts as cancelled; one that ended with 0 is used even if the stop
    // came meanwhile.
    if (run->exit_code != 0 && stop.stop_requested())
        return failure(ErrorKind::Cancelled, "cancelled");
    if (run->exit_code != 0) {
        // The lines are views into this text, so it must outlive them.
        std::string text = replace_invalid_utf8(errors);
        std::vector<std::string_view> lines = split_lines(text);
        return failure("ffmpeg failed: {}", lines.empty() ? "unknown error" : lines.back());
    }
    // Drops a sample that was never completed: 10 bytes had room for 3 floats but give 2.
    samples.resize(bytes / sizeof(float));
    log_info(DIARIZE_LOG, "[Diarize Native] Read {} samples ({:.1f}s) via ffmpeg", samples.size(),
             static_cast<double>(samples.size()) / sample_rate);
    return samples;
}

}

Result<std::vector<float>> load_audio_mono_f32(const fs::path& file, std::uint32_t sample_rate,
                                               std::stop_token stop)
{
    if (ascii_lower(file.extension().string()) == ".wav") {
        Result<std::vector<float>> samples = read_wav_mono(file, sample_rate, stop);
        // After a stop the error goes back as it is; falling through would start ffmpeg for a
        // caller who has given up.
        if (samples || stop.stop_requested())
            return samples;
        log_warn(DIARIZE_LOG, "[Diarize Native] WAV read failed ({}), trying ffmpeg fallback",
                 samples.error());
    }
    return decode_mono(file, sample_rate, stop);
}

// The filter reports its figures as text in the error output, which run_ffmpeg returns, so the
// sound itself goes to the null output. When that text is long its end is kept, which is where the
// summary stands.
Result<double> measure_loudness(const fs::path& audio, std::stop_token stop)
{
    if (!path_exists(audio))
        return coded_failure("ERR_FILE_NOT_FOUND", "Input file not found: {}", audio.string());
    std::string text =
        TRY(run_ffmpeg({"-y", "-i", ffmpeg_file(audio), "-af", "ebur128=peak=none", "-f", "null", "-"},
                       ffmpeg_timeout_secs(audio), stop));
    std::optional<double> loudness = parse_integrated_loudness(text);
    if (!loudness)
        return failure("ebur128 measurement failed: no integrated loudness (I) value in ffmpeg output");
    return *loudness;
}

// Counts the samples above the threshold wherever they lie; fewer than a twentieth of a second of
// them is silence. At 16000 Hz, 799 such samples are silent and 800 are not.
bool is_silent(std::span<const float> samples, std::uint32_t sample_rate)
{
    // About -50 dB of full scale.
    constexpr float QUIETEST = 0.003f;
    const auto heard = std::ranges::count_if(samples, [](float each) { return std::abs(each) > QUIETEST; });
    return heard < sample_rate / 20;
}

// The running values come first, the summary's last.
std::optional<double> parse_integrated_loudness(std::string_view ffmpeg_text)
{
    std::optional<double> loudness;
    for (std::string_view line : split_lines(ffmpeg_text)) {
        std::size_t begin = line.find("I:");
        if (begin == std::string_view::npos)
            continue;
        line.remove_prefix(begin + 2);
        // Searched only behind "I:", because a running line has other values in LUFS before it.
        // "I: -23.4 LUFS" gives -23.4.
        std::size_t end = line.find("LUFS");
        if (end == std::string_view::npos)
            continue;
        auto value = parse_number<double>(trim(line.substr(0, end)));
        // A value that is no finite number does not replace the last good one.
        if (value && std::isfinite(*value))
            loudness = value;
    }
    return loudness;
}

namespace {

// One run of an audio filter into a WAV beside the input.
Result<> filter_wav(const fs::path& input, const fs::path& output, const std::string& filter,
                    std::stop_token stop)
{
    if (!path_exists(input))
        return coded_failure("ERR_FILE_NOT_FOUND", "Input WAV not found: {}", input.string());
    // The result has 16-bit samples whatever the input had. Input and output must be different
    // files, as ffmpeg cannot change a file in place.
    TRY(run_ffmpeg(
        {"-y", "-i", ffmpeg_file(input), "-af", filter, "-acodec", "pcm_s16le", ffmpeg_file(output)},
        ffmpeg_timeout_secs(input), stop));
    return {};
}

// The volume filter neither adds nor drops a sample; a file of another length is a broken one.
Result<> check_same_length(const fs::path& input, const fs::path& output)
{
    std::optional<WavDataInfo> before = read_wav_data_info(input);
    if (!before)
        return failure("Input WAV has no readable data chunk: {}", input.string());
    std::optional<WavDataInfo> after = read_wav_data_info(output);
    if (!after)
        return failure("Volume adjustment produced no readable WAV at {}", output.string());
    // Asked of the output alone: ffmpeg may have reported success although the end of the file was
    // not written.
    if (after->present_bytes < after->declared_bytes)
        return failure(
            "Volume adjustment output is truncated: header declares {} data bytes, the file holds {}",
            after->declared_bytes, after->present_bytes);
    double input_seconds = before->seconds(), output_seconds = after->seconds();
    // Compared in seconds, not bytes, because the input may have another bit depth than the 16-bit
    // output. At 44.1 kHz the tolerance is 2205 frames.
    if (std::abs(output_seconds - input_seconds) > 0.05)
        return failure("Volume adjustment changed the sample count: input {:.3f} s, output {:.3f} s",
                       input_seconds, output_seconds);
    return {};
}

}

Result<> normalize_loudness(const fs::path& input, const fs::path& output, double target_lufs,
                            std::stop_token stop)
{
    // One gain for all: ffmpeg's loudnorm learns the level as it goes, and the first lines come out louder.
    constexpr double SILENT_LUFS = -60;
    constexpr const char* PEAKS_BELOW_2_DB = "alimiter=level=0:limit=0.794:latency=1";
    const double loudness = TRY(measure_loudness(input, stop));
    // The gain would be huge and lift mere noise: from -65 to -16 LUFS it is 49 dB.
    if (loudness < SILENT_LUFS)
        return failure("there is too little sound to measure ({:.1f} LUFS)", loudness);
    // Measured at -23.5 with a target of -16, the filter is volume=+7.5000dB. The limiter stands
    // behind the gain to catch the peaks it raises; where it has much to do, the result stays
    // somewhat below the target.
    TRY(filter_wav(input, output,
                   fmt::format("volume={:+.4f}dB,{}", target_lufs - loudness, PEAKS_BELOW_2_DB), stop));
    if (!path_exists(output))
        return failure("Loudness normalization completed but output file not found");
    return {};
}

Result<> adjust_wav_gain(const fs::path& input, double gain_db, const fs::path& output, std::stop_token stop)
{
    // Decibels, with the sign always written: -3 gives volume=-3.0000dB. Unlike adjust_wav_volume,
    // this does not compare the lengths afterwards.
    TRY(filter_wav(input, output, fmt::format("volume={:+.4f}dB,{}", gain_db, LIMITER), stop));
    if (!path_exists(output))
        return failure("Gain adjustment completed but output file not found");
    return {};
}

Result<> adjust_wav_volume(const fs::path& input, int percent, const fs::path& output, std::stop_token stop)
{
    // A plain factor, not decibels: 10 gives 1.1000, -100 gives 0.0000 and so silence. Divided by
    // the integer 100, 10 percent would become 0.
    TRY(filter_wav(input, output, fmt::format("volume={:.4f},{}", 1 + percent / 100.0, LIMITER), stop));
    return check_same_length(input, output);
}
