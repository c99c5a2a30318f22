/*
 * Turns stretches of sound into voiceprints with sherpa-onnx, and compares and blends them. The
 * model is loaded once, and the function handed back keeps it for as long as a copy of that
 * function lives; each call cuts out its samples and runs them through a stream of its own. Prints
 * are scaled to length 1, which is why a plain dot product serves as their cosine similarity.
 */
#include "speakers/voiceprint.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numeric>

#include "base/numbers.h"
#include "base/released_by.h"
#include "speech/sherpa_onnx.h"

namespace {

using Extractor = std::unique_ptr<const SherpaOnnxSpeakerEmbeddingExtractor,
                                  ReleasedBy<SherpaOnnxDestroySpeakerEmbeddingExtractor>>;
using Stream = std::unique_ptr<const SherpaOnnxOnlineStream, ReleasedBy<SherpaOnnxDestroyOnlineStream>>;
using Vector = std::unique_ptr<const float, ReleasedBy<SherpaOnnxSpeakerEmbeddingExtractorDestroyEmbedding>>;

// False when there is no direction: of silence, of voices that cancel each other out.
bool scale_to_length_1(Voiceprint& voice)
{
    // The product of a vector with itself is its squared length: (3, 4) gives 25, so length 5, and
    // becomes (0.6, 0.8).
    const float length = std::sqrt(cosine_similarity(voice, voice));
    // Written as a negation so that a NaN length is refused too. The vector then stays unscaled.
    if (!(length > std::numeric_limits<float>::epsilon()))
        return false;
    for (float& value : voice)
        value /= length;
    return true;
}

std::optional<Voiceprint> compute_speaker_embedding(const SherpaOnnxSpeakerEmbeddingExtractor* extractor,
                                                    std::span<const float> samples, std::uint32_t sample_rate)
{
    Stream stream(SherpaOnnxSpeakerEmbeddingExtractorCreateStream(extractor));
    if (!stream)
        return {};
    SherpaOnnxOnlineStreamAcceptWaveform(stream.get(), static_cast<std::int32_t>(sample_rate), samples.data(),
                                         static_cast<std::int32_t>(samples.size()));
    // The stream must know that no more sound follows before it is asked whether it is ready.
    SherpaOnnxOnlineStreamInputFinished(stream.get());
    if (SherpaOnnxSpeakerEmbeddingExtractorIsReady(extractor, stream.get()) != 1)
        return {};
    Vector vector(SherpaOnnxSpeakerEmbeddingExtractorComputeEmbedding(extractor, stream.get()));
    if (!vector)
        return {};
    // Copied, because `vector` gives its memory back to the library on return.
    Voiceprint voice(vector.get(), vector.get() + SherpaOnnxSpeakerEmbeddingExtractorDim(extractor));
    return scale_to_length_1(voice) ? std::optional(std::move(voice)) : std::nullopt;
}

}

Result<VoiceprintOf> load_speaker_embedding(const std::filesystem::path& model,
                                            std::span<const float> samples, std::uint32_t sample_rate,
                                            std::stop_token stop)
{
    SherpaOnnxSpeakerEmbeddingExtractorConfig options{
        .model = model.c_str(), .num_threads = 2, .provider = "cpu"};
    // Shared, because a std::function must be copyable and a unique_ptr is not. The deleter comes
    // along from Extractor.
    std::shared_ptr<const SherpaOnnxSpeakerEmbeddingExtractor> extractor =
        call_sherpa_onnx([&] { return Extractor(SherpaOnnxCreateSpeakerEmbeddingExtractor(&options)); });
    if (!extractor)
        return failure("Failed to create speaker embedding extractor");
    return [=](double start, double end) -> std::optional<Voiceprint> {
        auto first = saturate<std::size_t>(start * sample_rate);
        auto last = std::min(samples.size(), saturate<std::size_t>(end * sample_rate));
        // The order matters: the sizes are unsigned, so `last - first` would wrap if `last` were
        // smaller. The least length is a tenth of a second, at 16000 Hz 1600 samples.
        if (stop.stop_requested() || last <= first || last - first < sample_rate / 10)
            return {};
        return call_sherpa_onnx([&] {
            return compute_speaker_embedding(extractor.get(), samples.subspan(first, last - first),
                                             sample_rate);
        });
    };
}

// Right only for vectors of length 1. `other` must have at least as many values as `one`.
float cosine_similarity(const Voiceprint& one, const Voiceprint& other)
{
    return std::inner_product(one.begin(), one.end(), other.begin(), 0.0F);
}

// Needs at least one voice. There is no division by their number, since scaling follows: (1, 0)
// and (0, 1) add up to (1, 1) and give about (0.71, 0.71). Voices that cancel out leave a sum near
// zero, which resembles nothing.
Voiceprint blend(std::span<const Voiceprint> voices)
{
    Voiceprint sum = voices.front();
    for (const Voiceprint& voice : voices.subspan(1))
        std::ranges::transform(sum, voice, sum.begin(), std::plus());
    scale_to_length_1(sum);
    return sum;
}
