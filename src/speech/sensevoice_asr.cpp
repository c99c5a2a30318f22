#include "speech/sensevoice_asr.h"

#include <algorithm>
#include <map>

#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/released_by.h"
#include "base/text.h"
#include "media/audio.h"
#include "speech/sensevoice_lines.h"
#include "speech/sherpa_onnx.h"
#include "speech/simplified_chinese.h"
#include "speech/timed_segment.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::sensevoice_asr";
constexpr const char* CANCELLED = "SenseVoice ASR cancelled by user";
constexpr int SAMPLE_RATE = 16000;
constexpr double ONE_CHUNK = 20;    // sound up to this length is not cut
constexpr double LEAST_CHUNK = 0.1; // seconds; less has no word, and the library cannot take a few samples

Result<SenseVoiceRawResult> parse_sensevoice_result(std::string_view text)
{
    Json record = TRY(parse_json(text, RepeatedKeys::Refuse));
    SenseVoiceRawResult result;
    result.text = TRY(optional_member<std::string>(record, "text")).value_or("");
    result.lang = TRY(optional_member<std::string>(record, "lang")).value_or("");
    result.emotion = TRY(optional_member<std::string>(record, "emotion")).value_or("");
    result.event = TRY(optional_member<std::string>(record, "event")).value_or("");
    if (auto tokens = TRY(optional_member<std::vector<std::string>>(record, "tokens")))
        result.tokens = std::move(*tokens);
    result.timestamps = TRY(optional_member<std::vector<float>>(record, "timestamps"));
    return result;
}

std::vector<SpeechSegment> plan_chunks(const SenseVoiceRequest& request, double duration,
                                       std::stop_token stop)
{
    if (duration <= ONE_CHUNK)
        return {{0, duration}};
    if (!request.vad_model) {
        log_warn(LOG, "[SenseVoiceAsr] No VAD model provided, falling back to fixed {}s chunks", ONE_CHUNK);
        return fixed_chunks(duration);
    }
    auto speech = get_speech_segments(request.input, *request.vad_model, stop);
    if (!speech) {
        log_warn(LOG, "[SenseVoiceAsr] VAD failed ({}), falling back to fixed {}s chunks", speech.error(),
                 ONE_CHUNK);
        return fixed_chunks(duration);
    }
    log_info(LOG, "[SenseVoiceAsr] VAD found {} speech segments, packing into chunks", speech->size());
    std::vector<SpeechSegment> chunks = pack_chunks(*speech, duration);
    if (!chunks.empty())
        return chunks;
    log_warn(LOG, "[SenseVoiceAsr] VAD produced no usable segments, using fixed chunks");
    return fixed_chunks(duration);
}

// Counts the languages of the chunks. Cantonese is written like Chinese.
class LanguageCount
{
public:
    void add(std::string_view tag)
    {
        std::string_view raw = clean_sense_voice_tag(tag);
        std::string code = to_lower(raw);
        if (code.empty() || code == "yue")
            code = "zh";
        auto& [count, first_raw] = m_languages[code];
        if (count++ == 0)
            first_raw = raw;
    }
    // The code heard most, and how the model first named it.
    std::pair<std::string, std::string> most() const
    {
        auto found =
            std::ranges::max_element(m_languages, {}, [](const auto& entry) { return entry.second.count; });
        if (found == m_languages.end())
            return {"zh", ""};
        return {found->first, found->second.first_raw};
    }

private:
    struct Heard {
        int count = 0;
        std::string first_raw;
    };
    std::map<std::string, Heard> m_languages;
};

std::span<const float> samples_of(SpeechSegment chunk, std::span<const float> samples)
{
    auto index = [&](double seconds) {
        return std::min(static_cast<std::size_t>(std::max(seconds, 0.0) * SAMPLE_RATE), samples.size());
    };
    return samples.subspan(index(chunk.start),
                           index(chunk.end) - std::min(index(chunk.start), index(chunk.end)));
}

}

Result<std::shared_ptr<const SenseVoiceRecognizer>> SenseVoiceRecognizer::create(const fs::path& model_dir)
{
    const std::string model = model_dir / "model.int8.onnx";
    const std::string tokens = model_dir / "tokens.txt";
    if (!path_exists(model))
        return coded_failure("ERR_FILE_NOT_FOUND", "SenseVoice model not found: {}", model);
    if (!path_exists(tokens))
        return coded_failure("ERR_FILE_NOT_FOUND", "SenseVoice tokens not found: {}", tokens);

    log_info(LOG, "[SenseVoiceAsr] Creating new recognizer");
    SherpaOnnxOfflineRecognizerConfig options{};
    options.features = {.sample_rate = SAMPLE_RATE, .feature_dim = 80};
    options.model.tokens = tokens.c_str();
    options.model.num_threads = 4;
    options.model.provider = "cpu";
    options.model.sense_voice = {.model = model.c_str(), .language = "auto", .use_itn = 1};
    options.language_model.scale = 1;
    options.max_active_paths = 4;
    auto* handle = call_sherpa_onnx([&] { return SherpaOnnxCreateOfflineRecognizer(&options); });
    if (!handle)
        return failure(ErrorKind::UnusableModel, "Failed to create SenseVoice recognizer");
    return std::shared_ptr<const SenseVoiceRecognizer>(new SenseVoiceRecognizer(handle));
}

SenseVoiceRecognizer::~SenseVoiceRecognizer()
{
    SherpaOnnxDestroyOfflineRecognizer(m_handle);
}

std::optional<SenseVoiceRawResult> SenseVoiceRecognizer::decode(std::span<const float> samples) const
{
    using Stream = std::unique_ptr<const SherpaOnnxOfflineStream, ReleasedBy<SherpaOnnxDestroyOfflineStream>>;
    using Text = std::unique_ptr<const char, ReleasedBy<SherpaOnnxDestroyOfflineStreamResultJson>>;
    Text text = call_sherpa_onnx([&]() -> Text {
        Stream stream(SherpaOnnxCreateOfflineStream(m_handle));
        SherpaOnnxAcceptWaveformOffline(stream.get(), SAMPLE_RATE, samples.data(),
                                        static_cast<std::int32_t>(samples.size()));
        SherpaOnnxDecodeOfflineStream(m_handle, stream.get());
        return Text(SherpaOnnxGetOfflineStreamResultAsJson(stream.get()));
    });
    if (!text)
        return {};
    auto result = parse_sensevoice_result(replace_invalid_utf8(text.get()));
    return result ? std::optional(std::move(*result)) : std::nullopt;
}

std::string_view clean_sense_voice_tag(std::string_view tag)
{
    tag = trim(tag);
    if (tag.size() >= 4 && tag.starts_with("<|") && tag.ends_with("|>"))
        return tag.substr(2, tag.size() - 4);
    return tag;
}

Result<SenseVoiceOutput> transcribe_with_sensevoice(const SenseVoiceRequest& request,
                                                    const MediaProgress& progress, std::stop_token stop)
{
    log_info(LOG, "[SenseVoiceAsr] transcribe() called: input={}, output={}, model_dir={}", request.input,
             request.output, request.model_dir);
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    SenseVoiceOutput output;
    output.recognizer = TRY(SenseVoiceRecognizer::create(request.model_dir));

    progress(2, "Loading audio...");
    Result<std::vector<float>> samples = load_analysis_row(request.input, SAMPLE_RATE, stop);
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    if (!samples)
        return std::unexpected(samples.error());
    const double duration = static_cast<double>(samples->size()) / SAMPLE_RATE;
    const std::vector<SpeechSegment> chunks = plan_chunks(request, duration, stop);
    log_info(LOG, "[SenseVoiceAsr] {} decode chunk(s) for {:.1f}s audio", chunks.size(), duration);

    LanguageCount languages;
    std::vector<TimedToken> tokens;
    for (std::size_t i = 0; i < chunks.size(); i++) {
        if (stop.stop_requested())
            return failure(ErrorKind::Cancelled, "{}", CANCELLED);
        const SpeechSegment chunk = chunks[i];
        progress(std::min(saturate<int>(chunk.end * 100 / duration), 99),
                 fmt::format("Decoding chunk {}/{}...", i + 1, chunks.size()));
        if (chunk.end - chunk.start < LEAST_CHUNK)
            continue;
        auto heard = output.recognizer->decode(samples_of(chunk, *samples));
        if (!heard)
            return failure("Failed to read SenseVoice result for chunk {}", i + 1);
        log_info(LOG, "[SenseVoiceAsr] Chunk {}/{}: lang={}, {:.2f}-{:.2f}s of audio", i + 1, chunks.size(),
                 heard->lang, chunk.start, chunk.end);
        languages.add(heard->lang);
        std::vector<TimedToken> placed =
            place_tokens(heard->tokens, heard->timestamps.value_or(std::vector<float>()), chunk);
        std::ranges::move(placed, std::back_inserter(tokens));
    }
    std::tie(output.language, output.raw_language) = languages.most();
    log_info(LOG, "[SenseVoiceAsr] Majority language: {} (raw={})", output.language, output.raw_language);

    std::vector<TimedSegment> lines = build_lines(tokens);
    if (lines.empty())
        log_warn(LOG, "[SenseVoiceAsr] No speech recognized, writing empty SRT");
    write_asr_raw(request.output, {"sensevoice", "sense-voice", "[SenseVoiceAsr]"}, output.language, duration,
                  lines);
    if (output.language == "zh")
        for (TimedSegment& line : lines)
            line.text = to_simplified_chinese(line.text);
    TRY(write_segments_as_srt(request.output, lines));
    progress(100, "Transcription complete");
    log_info(LOG, "[SenseVoiceAsr] Done: {} ({:.1f}s audio, {} subtitle lines, language {})", request.output,
             duration, lines.size(), output.language);
    return output;
}
