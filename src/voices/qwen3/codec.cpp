#include "voices/qwen3/codec.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "media/resample.h"
#include "voices/float_tensor.h"
#include "voices/reference_audio.h"

namespace {

constexpr const char* REFERENCE_LOG = "lumastra_lib::services::tts_qwen3::synthesis";
constexpr const char* SPEAKER_LOG = "lumastra_lib::services::tts_qwen3::speaker";

// The decoder takes this many frames at a time, no fewer. How a frame sounds depends on those before it: the
// last ones lead into the next window, and what is known of them is not heard again.
constexpr std::size_t DECODER_FRAMES = 25, LEAD_IN = 10;
constexpr std::size_t FRAME_SAMPLES = 1920;

Result<std::vector<float>> prepare_qwen3_reference(const fs::path& reference, std::uint32_t rate,
                                                   std::stop_token stop)
{
    auto [samples, own_rate] = TRY(load_reference_audio(reference, rate, "TtsQwen3", REFERENCE_LOG, stop));
    highpass_80hz(samples, own_rate);
    if (own_rate != rate) {
        log_info(REFERENCE_LOG, "[TtsQwen3] Resampling reference: {}Hz -> {}Hz", own_rate, rate);
        samples = resample_sinc(samples, own_rate, rate);
    }
    normalize_peak(samples);
    return samples;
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
    for (std::size_t begin = 0; begin == 0 || begin + LEAD_IN < frames.size();
         begin += DECODER_FRAMES - LEAD_IN) {
        std::vector<std::int64_t> codes;
        for (std::size_t index = begin; index < begin + DECODER_FRAMES; index++) {
            const CodeFrame& frame = frames[std::min(index, frames.size() - 1)];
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
        // The sound of a window ends a little before its last frame does; the next one goes on from there.
        const std::size_t known = samples.size() - begin * FRAME_SAMPLES;
        const std::size_t filling =
            (std::max(begin + DECODER_FRAMES, frames.size()) - frames.size()) * FRAME_SAMPLES;
        if (heard.size() < known + filling)
            return failure("waveform too short: {} samples", heard.size());
        samples.insert(samples.end(), heard.begin() + static_cast<std::ptrdiff_t>(known),
                       heard.end() - static_cast<std::ptrdiff_t>(filling));
    }
    return samples;
}
