#include "speech/sensevoice_asr.h"

#include <algorithm>
#include <map>

#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/text.h"
#include "speech/sensevoice_lines.h"
#include "speech/sherpa_onnx.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::sensevoice_asr";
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

std::vector<SpeechSegment> plan_chunks(const Speech& speech, const std::optional<fs::path>& vad_model,
                                       std::stop_token stop)
{
    const double duration = speech.seconds();
    if (duration <= ONE_CHUNK)
        return {{0, duration}};
    if (!vad_model) {
        log_warn(LOG, "[SenseVoiceAsr] No VAD model provided, falling back to fixed {}s chunks", ONE_CHUNK);
        return fixed_chunks(duration);
    }
    auto segments = get_speech_segments(speech.file, *vad_model, stop);
    if (!segments) {
        log_warn(LOG, "[SenseVoiceAsr] VAD failed ({}), falling back to fixed {}s chunks", segments.error(),
                 ONE_CHUNK);
        return fixed_chunks(duration);
    }
    log_info(LOG, "[SenseVoiceAsr] VAD found {} speech segments, packing into chunks", segments->size());
    std::vector<SpeechSegment> chunks = pack_chunks(*segments, duration);
    if (!chunks.empty())
        return chunks;
    log_warn(LOG, "[SenseVoiceAsr] VAD produced no usable segments, using fixed chunks");
    return fixed_chunks(duration);
}

// Cantonese is written like Chinese, which is also what the model knows best.
std::string language_of_tag(std::string_view tag)
{
    const std::string code = to_lower(clean_sense_voice_tag(tag));
    return code.empty() || code == "yue" ? "zh" : code;
}

std::span<const float> samples_of(SpeechSegment chunk, std::span<const float> samples)
{
    auto index = [&](double seconds) {
        return std::min(static_cast<std::size_t>(std::max(seconds, 0.0) * Speech::SAMPLE_RATE),
                        samples.size());
    };
    return samples.subspan(index(chunk.start),
                           index(chunk.end) - std::min(index(chunk.start), index(chunk.end)));
}

}

Result<std::shared_ptr<SenseVoiceRecognizer>> SenseVoiceRecognizer::create(const fs::path& model_dir)
{
    const std::string model = model_dir / "model.int8.onnx";
    const std::string tokens = model_dir / "tokens.txt";
    if (!path_exists(model))
        return coded_failure("ERR_FILE_NOT_FOUND", "SenseVoice model not found: {}", model);
    if (!path_exists(tokens))
        return coded_failure("ERR_FILE_NOT_FOUND", "SenseVoice tokens not found: {}", tokens);

    log_info(LOG, "[SenseVoiceAsr] Creating new recognizer");
    SherpaOnnxOfflineRecognizerConfig options{};
    options.features = {.sample_rate = Speech::SAMPLE_RATE, .feature_dim = 80};
    options.model.tokens = tokens.c_str();
    options.model.num_threads = 4;
    options.model.provider = "cpu";
    options.model.sense_voice = {.model = model.c_str(), .language = "auto", .use_itn = 1};
    options.language_model.scale = 1;
    options.max_active_paths = 4;
    auto* handle = call_sherpa_onnx([&] { return SherpaOnnxCreateOfflineRecognizer(&options); });
    if (!handle)
        return failure(ErrorKind::UnusableModel, "Failed to create SenseVoice recognizer");
    return std::shared_ptr<SenseVoiceRecognizer>(new SenseVoiceRecognizer(handle));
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
        SherpaOnnxAcceptWaveformOffline(stream.get(), Speech::SAMPLE_RATE, samples.data(),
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

Result<Recognition> recognize_with_sensevoice(const Speech& speech, const SenseVoiceRecognizer& recognizer,
                                              const std::optional<fs::path>& vad_model,
                                              const RecognitionProgress& progress, std::stop_token stop)
{
    const std::vector<SpeechSegment> chunks = plan_chunks(speech, vad_model, stop);
    log_info(LOG, "[SenseVoiceAsr] {} decode chunk(s) for {:.1f}s audio", chunks.size(), speech.seconds());
    std::map<std::string, int> languages; // by how many chunks speak them
    std::vector<TimedToken> tokens;
    for (std::size_t i = 0; i < chunks.size(); i++) {
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        const SpeechSegment chunk = chunks[i];
        progress(static_cast<int>(i * 100 / chunks.size()));
        if (chunk.end - chunk.start < LEAST_CHUNK)
            continue;
        auto heard = recognizer.decode(samples_of(chunk, speech.samples));
        if (!heard)
            return failure("Failed to read SenseVoice result for chunk {}", i + 1);
        log_info(LOG, "[SenseVoiceAsr] Chunk {}/{}: lang={}, {:.2f}-{:.2f}s of audio", i + 1, chunks.size(),
                 heard->lang, chunk.start, chunk.end);
        languages[language_of_tag(heard->lang)]++;
        std::vector<TimedToken> placed =
            place_tokens(heard->tokens, heard->timestamps.value_or(std::vector<float>()), chunk);
        std::ranges::move(placed, std::back_inserter(tokens));
    }
    const auto most = std::ranges::max_element(languages, {}, [](const auto& entry) { return entry.second; });
    return Recognition{"sensevoice", "sense-voice", most == languages.end() ? "zh" : most->first,
                       build_lines(tokens)};
}
