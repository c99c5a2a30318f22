#include "voices/chatterbox/codec.h"

#include "base/files.h"
#include "media/resample.h"
#include "voices/float_tensor.h"
#include "voices/reference_audio.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_chatterbox::engine";
constexpr std::size_t TOKEN_SAMPLES = 960; // of each speech token

Result<std::vector<float>> prepare_chatterbox_reference(const fs::path& reference, std::stop_token stop)
{
    const auto [samples, rate] =
        TRY(load_reference_audio(reference, CHATTERBOX_RATE, "TtsChatterbox", LOG, stop));
    std::vector<float> resampled = resample_sinc(samples, rate, CHATTERBOX_RATE);
    normalize_peak(resampled);
    return resampled;
}

Result<Tensor> read_single_floats(const Tensor& output, std::string_view name, std::size_t dimensions)
{
    if (output.type() != TensorType::Float32 && output.type() != TensorType::Float16)
        return failure("{} neither f32 nor f16", name);
    if (output.shape().size() != dimensions)
        return failure("{} not {}D", name, dimensions);
    return with_float_type(output, TensorType::Float32);
}

Result<std::vector<std::int64_t>> read_audio_tokens(const Tensor& output)
{
    if (output.shape().size() != 2)
        return failure("audio_tokens not 2D");
    auto widened = [](auto values) { return std::vector<std::int64_t>(values.begin(), values.end()); };
    if (output.type() == TensorType::Int64)
        return widened(output.values<std::int64_t>());
    if (output.type() == TensorType::Int32)
        return widened(output.values<std::int32_t>());
    return failure("audio_tokens neither i64 nor i32");
}

}

Result<EncodedReference> encode_reference(const ChatterboxSessions& sessions, const fs::path& reference,
                                          std::stop_token stop)
{
    const std::vector<float> samples = TRY(prepare_chatterbox_reference(reference, stop));
    const Shape shape{1, static_cast<std::int64_t>(samples.size())};
    auto outputs = sessions.speech_encoder->run(
        {{"audio_values", Tensor::borrow<float>(shape, samples)}},
        {"audio_features", "audio_tokens", "speaker_embeddings", "speaker_features"}, stop);
    if (!outputs)
        return failure("speech_encoder failed: {}", outputs.error());
    Tensor audio_features = TRY(read_single_floats((*outputs)[0], "audio_features", 3));
    std::vector<std::int64_t> tokens = TRY(read_audio_tokens((*outputs)[1]));
    Tensor speaker_embeddings = TRY(read_single_floats((*outputs)[2], "speaker_embeddings", 2));
    Tensor speaker_features = TRY(read_single_floats((*outputs)[3], "speaker_features", 3));
    return EncodedReference{std::move(audio_features), std::move(tokens), std::move(speaker_embeddings),
                            std::move(speaker_features)};
}

Result<std::vector<float>> decode_speech_tokens(const ChatterboxSessions& sessions,
                                                const EncodedReference& reference,
                                                std::span<const std::int64_t> tokens, std::stop_token stop)
{
    std::vector<std::int64_t> all = reference.tokens;
    all.insert(all.end(), tokens.begin(), tokens.end());
    const Shape shape{1, static_cast<std::int64_t>(all.size())};
    auto outputs =
        sessions.conditional_decoder->run({{"speech_tokens", Tensor::borrow<std::int64_t>(shape, all)},
                                           {"speaker_embeddings", reference.speaker_embeddings},
                                           {"speaker_features", reference.speaker_features}},
                                          {"waveform"}, stop);
    if (!outputs)
        return failure("conditional_decoder failed: {}", outputs.error());
    const Tensor waveform = TRY(read_single_floats(outputs->front(), "waveform", 2));
    std::span<const float> samples = waveform.values<float>();
    if (samples.size() >= 2 * TOKEN_SAMPLES) // the last token sounds like noise
        samples = samples.first(samples.size() - TOKEN_SAMPLES);
    return std::vector(samples.begin(), samples.end());
}
