#include "voices/qwen3/codec.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "media/resample.h"
#include "voices/float_tensor.h"
#include "voices/reference_audio.h"

namespace {

constexpr const char* REFERENCE_LOG = "lumastra_lib::services::tts_qwen3::synthesis";
constexpr const char* SPEAKER_LOG = "lumastra_lib::services::tts_qwen3::speaker";

// The decoder takes this many frames at a time, no fewer.
constexpr std::size_t DECODER_FRAMES = 25;

Result<std::vector<float>> prepare_qwen3_reference(const fs::path& reference, std::uint32_t rate,
                                                   std::stop_token stop)
{
    const PlanarWav wav = TRY(load_reference_audio(reference, rate, "TtsQwen3", REFERENCE_LOG, stop));
    std::vector<float> mono = down_mix(wav.channels);
    highpass_80hz(mono, wav.sample_rate);
    if (wav.sample_rate != rate) {
        log_info(REFERENCE_LOG, "[TtsQwen3] Resampling reference: {}Hz -> {}Hz", wav.sample_rate, rate);
        mono = resample_sinc(mono, wav.sample_rate, rate);
    }
    normalize_peak(mono);
    return mono;
}

}

Result<SpeakerEmbedding> extract_speaker_embedding(const Qwen3Sessions& sessions, const fs::path& reference,
                                                   std::stop_token stop)
{
    const std::vector<float> audio =
        TRY(prepare_qwen3_reference(reference, sessions.config.output_sample_rate, stop));
    log_info(REFERENCE_LOG, "[TtsQwen3] Reference audio: {} samples", audio.size());
    const Shape shape{1, static_cast<std::int64_t>(audio.size())};
    auto outputs = sessions.speaker_encoder->run({{"audio", Tensor::borrow<float>(shape, audio)}},
                                                 {"speaker_embedding"}, stop);
    if (!outputs)
        return failure("speaker_encoder inference failed: {}", outputs.error());
    SpeakerEmbedding speaker = TRY(read_floats(outputs->front(), "speaker_embedding"));
    log_info(SPEAKER_LOG, "[TtsQwen3] Speaker embedding: {} dims (no codec ICL)", speaker.size());
    return speaker;
}

Result<std::vector<float>> decode_codes_to_audio(const Qwen3Sessions& sessions,
                                                 const std::vector<CodeFrame>& frames, std::stop_token stop)
{
    std::vector<float> samples;
    for (std::size_t begin = 0; begin < frames.size(); begin += DECODER_FRAMES) {
        // A shorter rest is said over and over, and heard once.
        const std::size_t count = std::min(DECODER_FRAMES, frames.size() - begin);
        std::vector<std::int64_t> codes;
        for (std::size_t slot = 0; slot < DECODER_FRAMES; slot++) {
            const CodeFrame& frame = frames[begin + slot % count];
            codes.insert(codes.end(), frame.begin(), frame.end());
        }
        auto outputs = sessions.tok_decoder->run(
            {{"audio_codes", Tensor::borrow<std::int64_t>({1, DECODER_FRAMES, CODES_OF_A_FRAME}, codes)}},
            {"waveform"}, stop);
        if (!outputs)
            return failure("tok_decoder failed: {}", outputs.error());
        if (outputs->front().shape().size() != 3)
            return failure("waveform not 3D");
        const std::vector<float> heard = TRY(read_floats(outputs->front(), "waveform"));
        const double share = static_cast<double>(heard.size() * count) / DECODER_FRAMES;
        samples.insert(samples.end(), heard.begin(),
                       heard.begin() + static_cast<std::ptrdiff_t>(std::round(share)));
    }
    return samples;
}
