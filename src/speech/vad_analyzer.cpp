#include "speech/vad_analyzer.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/time.h"
#include "media/resample.h"
#include "media/wav.h"
#include "speech/sherpa_onnx.h"
#include "subtitles/srt.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::vad_analyzer";
constexpr std::uint32_t MODEL_RATE = 16000;
constexpr std::size_t WINDOW = 512; // samples that the model takes at once

constexpr double ENERGY_THRESHOLD_RATIO = 0.03;
constexpr double MIN_SPEECH_DURATION = 0.1; // seconds
constexpr double LONGEST_STOP = 0.12;       // of the breath within speech, as before each sound of "pick up"

constexpr double SOFT_SPEECH = 0.002; // its energy beside a shout in the same line; music has more, too
constexpr double LONGEST_WAIT = 0.5;  // seconds that a line may stand before its voice
constexpr double LEAD = 0.1;          // of a line that waited longer, for its first soft sounds

Result<WavReader> open_vad_wav(const fs::path& file)
{
    Result<WavReader> wav = WavReader::open(file);
    if (!wav)
        return failure("Failed to open WAV file: {}", wav.error());
    if (wav->format().sample_rate == 0)
        return failure("WAV file has invalid sample rate (0 Hz)");
    if (wav->format().channels == 0)
        return failure("WAV file has no channels");
    return wav;
}

// Frames `first` to `end`, or to the file's end.
Result<std::vector<float>> read_samples(const WavReader& wav, std::uint64_t first, std::uint64_t end)
{
    end = std::min(end, wav.frames());
    if (first >= end)
        return std::vector<float>();
    auto samples = wav.read_mono(first, end - first);
    if (!samples)
        return failure("Failed to read samples: {}", samples.error());
    return samples;
}

double seconds_in(const WavReader& wav)
{
    return static_cast<double>(wav.frames()) / wav.format().sample_rate;
}

class SpeechDetector
{
public:
    static Result<SpeechDetector> create(const fs::path& model)
    {
        SherpaOnnxVadModelConfig options{
            .silero_vad = {.model = model.c_str(),
                           .threshold = 0.5F,
                           .min_silence_duration = 0.5F,
                           .min_speech_duration = 0.25F,
                           .window_size = WINDOW,
                           .max_speech_duration = 30},
            .sample_rate = MODEL_RATE,
            .num_threads = 1,
            .provider = "cpu",
        };
        Handle handle(call_sherpa_onnx([&] { return SherpaOnnxCreateVoiceActivityDetector(&options, 30); }));
        if (!handle)
            return failure(ErrorKind::UnusableModel, "Failed to create Silero VAD detector");
        return SpeechDetector(std::move(handle));
    }

    // Pieces of any length.
    void accept(std::span<const float> samples)
    {
        m_waiting.insert(m_waiting.end(), samples.begin(), samples.end());
        std::size_t done = 0;
        for (; m_waiting.size() - done >= WINDOW; done += WINDOW)
            SherpaOnnxVoiceActivityDetectorAcceptWaveform(m_handle.get(), &m_waiting[done], WINDOW);
        m_waiting.erase(m_waiting.begin(), m_waiting.begin() + static_cast<std::ptrdiff_t>(done));
        collect();
    }

    std::vector<SpeechSpan> finish()
    {
        if (!m_waiting.empty())
            accept(std::vector<float>(WINDOW - m_waiting.size()));
        SherpaOnnxVoiceActivityDetectorFlush(m_handle.get());
        collect();
        return std::move(m_spans);
    }

private:
    using Handle = std::unique_ptr<const SherpaOnnxVoiceActivityDetector,
                                   ReleasedBy<SherpaOnnxDestroyVoiceActivityDetector>>;
    using Segment =
        std::unique_ptr<const SherpaOnnxSpeechSegment, ReleasedBy<SherpaOnnxDestroySpeechSegment>>;

    explicit SpeechDetector(Handle handle) : m_handle(std::move(handle)) {}

    // Taken as soon as they are there, since the library keeps their sound as well.
    void collect()
    {
        while (!SherpaOnnxVoiceActivityDetectorEmpty(m_handle.get())) {
            Segment segment(SherpaOnnxVoiceActivityDetectorFront(m_handle.get()));
            m_spans.push_back({segment->start, segment->n});
            SherpaOnnxVoiceActivityDetectorPop(m_handle.get());
        }
    }

    Handle m_handle;
    std::vector<float> m_waiting; // less than a window
    std::vector<SpeechSpan> m_spans;
};

// Seconds after the beginning of `samples`; 0 when no voice begins in them. `least_energy`: its share of that
// of the loudest moment.
double find_onset(std::span<const float> samples, std::uint32_t sample_rate, double least_energy)
{
    // At least one sample, or the loops below would stand still at very low rates.
    const std::size_t frame = std::max<std::size_t>(sample_rate / 50, 1);
    const std::size_t hop = std::max<std::size_t>(sample_rate / 100, 1);
    const double hop_seconds = static_cast<double>(hop) / sample_rate;

    std::vector<double> energies;
    for (std::size_t begin = 0; begin + frame < samples.size(); begin += hop) {
        double energy = 0;
        for (float sample : samples.subspan(begin, frame))
            energy += static_cast<double>(sample) * sample;
        energies.push_back(energy);
    }
    if (energies.empty())
        return 0;

    const double threshold = std::ranges::max(energies) * least_energy;
    std::size_t first = 0, last = 0, loud = 0; // frames that belong together; a click gives too few
    for (std::size_t at = 0; at < energies.size(); at++) {
        if (energies[at] <= threshold)
            continue;
        if (loud == 0 || static_cast<double>(at - last) * hop_seconds > LONGEST_STOP) {
            first = at;
            loud = 0;
        }
        last = at;
        if (static_cast<double>(++loud) * hop_seconds >= MIN_SPEECH_DURATION)
            return std::round(static_cast<double>(first) * hop_seconds * 1000) / 1000;
    }
    return 0;
}

Result<OnsetMap> find_onsets(const WavReader& wav, std::span<const SrtCue> cues, double least_energy,
                             std::stop_token stop)
{
    const std::uint32_t rate = wav.format().sample_rate;
    auto to_frame = [&](std::chrono::milliseconds time) {
        return static_cast<std::uint64_t>(time.count()) * rate / 1000;
    };
    OnsetMap onsets;
    for (const SrtCue& cue : cues) {
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "Voice-onset analysis cancelled by user");
        std::vector<float> samples = TRY(read_samples(wav, to_frame(cue.start), to_frame(cue.end)));
        onsets[cue.index] = find_onset(samples, rate, least_energy);
    }
    return onsets;
}

Result<> write_onsets(const fs::path& output, const fs::path& wav, const fs::path& subtitles,
                      const OnsetMap& onsets)
{
    JsonRecord by_cue = JsonRecord::object();
    for (auto [cue, onset] : onsets)
        by_cue[std::to_string(cue)] = onset;
    JsonRecord record = {
        {"version", "1.0"},
        {"audio_file", wav.filename().string()},
        {"subtitle_file", subtitles.filename().string()},
        {"analysis_time", local_rfc3339_text()},
        {"parameters",
         {{"energy_threshold_ratio", ENERGY_THRESHOLD_RATIO}, {"min_speech_duration", MIN_SPEECH_DURATION}}},
        {"onsets", std::move(by_cue)},
    };
    if (output.has_parent_path())
        (void)make_folder(output.parent_path()); // writing tells what is wrong
    if (Result<> written = write_file_atomic(output, pretty_json_text(record)); !written)
        return failure("Failed to write JSON file: {}", written.error());
    return {};
}

}

Result<std::vector<SpeechSpan>> detect_speech_samples(const fs::path& wav_file, const fs::path& model,
                                                      std::stop_token stop)
{
    if (!path_exists(wav_file))
        return coded_failure("ERR_FILE_NOT_FOUND", "Input WAV not found: {}", wav_file.string());
    WavReader wav = TRY(open_vad_wav(wav_file));
    const std::uint32_t rate = wav.format().sample_rate;
    log_info(LOG, "[Silero VAD] Streaming audio: {} samples at {} Hz ({:.2f}s)", wav.frames(), rate,
             seconds_in(wav));
    if (!path_exists(model))
        return coded_failure("ERR_FILE_NOT_FOUND", "Silero VAD model not found: {}", model.string());
    SpeechDetector detector = TRY(SpeechDetector::create(model));

    // Second by second: at each full second a sample of both rates stands. One frame more is read to draw the
    // line to.
    for (std::uint64_t second = 0; second < wav.frames(); second += rate) {
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "Speech detection cancelled by user");
        std::vector<float> source = TRY(read_samples(wav, second, second + rate + 1));
        std::vector<float> samples = resample_linear(source, rate, MODEL_RATE);
        samples.resize(std::min<std::size_t>(samples.size(), MODEL_RATE));
        detector.accept(samples);
    }
    std::vector<SpeechSpan> spans = detector.finish();
    if (spans.empty())
        return failure("No speech detected in audio");
    return spans;
}

Result<std::vector<SpeechSegment>> get_speech_segments(const fs::path& wav, const fs::path& model,
                                                       std::stop_token stop)
{
    std::vector<SpeechSegment> segments;
    double total = 0;
    for (SpeechSpan span : TRY(detect_speech_samples(wav, model, stop))) {
        segments.push_back({span.start / 16000.0, (span.start + span.length) / 16000.0});
        total += segments.back().end - segments.back().start;
    }
    log_info(LOG, "[Silero VAD] get_speech_segments: {} segments ({:.2f}s total)", segments.size(), total);
    return segments;
}

Result<double> extract_speech_wav(const fs::path& input, const fs::path& output, const fs::path& model,
                                  std::stop_token stop)
{
    std::vector<SpeechSpan> spans = TRY(detect_speech_samples(input, model, stop));
    WavReader wav = TRY(open_vad_wav(input));
    const std::uint32_t rate = wav.format().sample_rate;
    auto to_frame = [&](std::int64_t sample) {
        return static_cast<std::uint64_t>(sample) * rate / MODEL_RATE;
    };

    WavWriter writer = TRY(WavWriter::create(output, {.channels = 1, .sample_rate = rate}));
    std::size_t written = 0;
    for (SpeechSpan span : spans) {
        std::vector<float> samples =
            TRY(read_samples(wav, to_frame(span.start), to_frame(std::int64_t{span.start} + span.length)));
        if (Result<> result = writer.write(samples); !result)
            return failure("Failed to write sample: {}", result.error());
        written += samples.size();
    }
    TRY(writer.finish());
    double seconds = static_cast<double>(written) / rate;
    log_info(LOG, "[Silero VAD] Extracted {} speech segments ({:.2f}s) to {}", spans.size(), seconds, output);
    return seconds;
}

Result<OnsetMap> analyze_voice_onsets(const fs::path& wav_file, const fs::path& subtitles,
                                      const fs::path& output, std::stop_token stop)
{
    WavReader wav = TRY(open_vad_wav(wav_file));
    log_info(LOG, "[VadAnalyzer] Audio file opened: {}, sample rate: {}, duration: {:.2f}s", wav_file,
             wav.format().sample_rate, seconds_in(wav));
    std::vector<SrtCue> cues = TRY(read_srt_file(subtitles));
    log_info(LOG, "[VadAnalyzer] Subtitle file loaded: {}, {} entries", subtitles, cues.size());

    OnsetMap onsets = TRY(find_onsets(wav, cues, ENERGY_THRESHOLD_RATIO, std::move(stop)));
    TRY(write_onsets(output, wav_file, subtitles, onsets));
    log_info(LOG, "[VadAnalyzer] VAD analysis results saved: {}", output);
    return onsets;
}

Result<> begin_lines_with_voices(const fs::path& wav_file, const fs::path& subtitles, std::stop_token stop)
{
    WavReader wav = TRY(open_vad_wav(wav_file));
    std::vector<SrtCue> cues = TRY(read_srt_file(subtitles));
    const OnsetMap onsets = TRY(find_onsets(wav, cues, SOFT_SPEECH, std::move(stop)));
    for (SrtCue& cue : cues)
        if (const double wait = onsets.at(cue.index); wait > LONGEST_WAIT)
            cue.start += to_milliseconds(wait - LEAD);
    return write_srt_file(subtitles, cues);
}
