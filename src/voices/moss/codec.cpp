/*
 * Carries sound into the codes of a neural codec and back. A reference recording is loaded,
 * brought to the codec's rate, filtered, levelled and encoded into frames of codes; generated
 * frames are laid end to end, decoded, and returned as the first channel. In both directions the
 * model reports how much of its output counts, and that length is clamped to what is there. Input
 * tensors borrow their buffers, so these must live until the run returns.
 */
#include "voices/moss/codec.h"

#include <algorithm>
#include <chrono>

#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "media/resample.h"
#include "voices/reference_audio.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::codec";
constexpr const char* REFERENCE_LOG = "lumastra_lib::services::tts_native::synthesis";

// The sound of one call is as long as its last frame reaches: the resampler itself drops a started sample.
std::vector<float> resample_whole(std::vector<float> samples, std::uint32_t from_rate, std::uint32_t to_rate)
{
    // Rounds up: 1001 samples from 48000 to 24000 Hz make 501, not 500.
    const std::size_t length = (samples.size() * to_rate + from_rate - 1) / from_rate;
    // Silence worth more than one output sample, here 3 samples for 48000 to 24000 Hz, pushes the
    // started sample out of the resampler. The resize below cuts off the surplus.
    samples.resize(samples.size() + from_rate / to_rate + 1);
    samples = resample_sinc(samples, from_rate, to_rate);
    samples.resize(length);
    return samples;
}

// How many of `present` frames or samples count, by the model's own word.
Result<std::size_t> valid_length(const Tensor& lengths, std::string_view name, std::int64_t present)
{
    // Only the first length is read, as one sound is sent per call. No length counts as 0, a
    // negative one too, and one beyond `present` is cut to it, which keeps the callers' slices
    // inside the data.
    std::span<const std::int32_t> values = TRY(read_output<std::int32_t>(lengths, name));
    std::int64_t valid = values.empty() ? 0 : values.front();
    return static_cast<std::size_t>(std::clamp<std::int64_t>(valid, 0, present));
}

Result<PromptCodes> encode_prompt_codes(const std::vector<float>& mono, InferenceSession& encoder,
                                        std::stop_token stop)
{
    // The channels lie one after the other, not interleaved, as the shape [1, 2, length] demands:
    // the same sound twice.
    std::vector<float> rows = mono; // the codec hears two channels
    rows.insert(rows.end(), mono.begin(), mono.end());
    const auto length = static_cast<std::int32_t>(mono.size());
    auto outputs = encoder.run({{"waveform", Tensor::borrow<float>({1, 2, length}, rows)},
                                {"input_lengths", Tensor::borrow<std::int32_t>({1}, {&length, 1})}},
                               {"audio_codes", "audio_code_lengths"}, stop);
    if (!outputs && outputs.error().find("Invalid input name") != std::string::npos)
        return failure("codec_encode failed: {}. Note: Model expects specific input names. Check ONNX model "
                       "metadata.",
                       outputs.error());
    if (!outputs)
        return failure("codec_encode failed: {}", outputs.error());

    const Tensor& codes = outputs->front();
    std::span<const std::int32_t> all = TRY(read_output<std::int32_t>(codes, "audio_codes"));
    // Must come before the dimensions are used: shape()[1] is the number of frames, shape()[2]
    // that of codes in each.
    if (codes.shape().size() != 3)
        return failure("audio_codes is not 3D");
    const std::size_t frames = TRY(valid_length(outputs->back(), "audio_code_lengths", codes.shape()[1]));
    const auto codebooks = static_cast<std::size_t>(codes.shape()[2]);
    PromptCodes prompt;
    for (std::size_t frame = 0; frame < frames; frame++) {
        // With 4 codebooks, frame 2 takes the codes from 8 to 11. Padding frames behind the valid
        // ones are never reached.
        std::span<const std::int32_t> own = all.subspan(frame * codebooks, codebooks);
        prompt.emplace_back(own.begin(), own.end());
    }
    return prompt;
}

}

Result<PromptCodes> prepare_prompt_codes(const fs::path& reference, const NativeSessions& sessions,
                                         std::stop_token stop)
{
    constexpr std::uint32_t CONVERTED_RATE = 48000;
    auto [samples, own_rate] =
        TRY(load_reference_audio(reference, CONVERTED_RATE, "TtsNative", REFERENCE_LOG, stop));
    const std::uint32_t rate = sessions.config.codec_config.sample_rate;
    if (own_rate != rate) {
        log_info(REFERENCE_LOG, "[TtsShared] Resampling reference: {}Hz -> {}Hz", own_rate, rate);
        // Comes before the filter, which is given the codec's rate and would cut at another
        // frequency if the samples still had their own.
        samples = resample_whole(std::move(samples), own_rate, rate);
    }
    highpass_80hz(samples, rate);
    // Last, because resampling and filtering can both shift the peak.
    normalize_peak(samples);
    return encode_prompt_codes(samples, *sessions.codec_encode, stop);
}

Result<std::vector<float>> decode_frames_to_audio(const NativeSessions& sessions,
                                                  const std::vector<AudioFrame>& frames, std::stop_token stop)
{
    using Clock = std::chrono::steady_clock;
    const Clock::time_point begin = Clock::now();
    const std::size_t codebooks = sessions.config.model.n_vq;
    std::vector<std::int32_t> codes;
    // Each frame must hold at least n_vq codes, since nothing checks it here; what a longer one
    // has beyond them is left out. The result has the layout [1, frames, codebooks].
    for (const AudioFrame& frame : frames)
        codes.insert(codes.end(), frame.begin(), frame.begin() + codebooks);
    const auto count = static_cast<std::int32_t>(frames.size());

    const Clock::time_point built = Clock::now();
    auto outputs = sessions.codec_decode_full->run(
        {{"audio_codes",
          Tensor::borrow<std::int32_t>({1, count, static_cast<std::int64_t>(codebooks)}, codes)},
         {"audio_code_lengths", Tensor::borrow<std::int32_t>({1}, {&count, 1})}},
        {"audio", "audio_lengths"}, stop);
    if (!outputs)
        return failure("codec_decode_full failed: {}", outputs.error());

    const Clock::time_point ran = Clock::now();
    const Tensor& audio = outputs->front();
    std::span<const float> channels = TRY(read_output<float>(audio, "audio"));
    // The slice below relies on this shape: with a single sound, the data begins with its first
    // channel.
    if (audio.shape().size() != 3 || audio.shape()[0] != 1)
        return failure("Failed to extract audio: it is not one sound of some channels");
    const std::size_t length = TRY(valid_length(outputs->back(), "audio_lengths", audio.shape()[2]));
    // For a shape of [1, 2, 1000] and a length of 960 these are the first 960 samples of the first
    // channel; the second would begin at 1000 and is not used.
    std::span<const float> first = channels.first(length);
    std::vector<float> samples(first.begin(), first.end());

    // The variable only switches the log line on; the clock is read either way. "build" is the
    // time for joining the codes, "run" that of the session, "copy" that of checking and copying
    // the sound.
    if (environment_variable("TTS_MLX_STAGE")) {
        auto seconds = [](Clock::duration time) { return std::chrono::duration<double>(time).count(); };
        log_info(LOG, "[TtsShared] [DIAG] {}fr build={:.3f}s run={:.3f}s copy={:.3f}s out={}smp", count,
                 seconds(built - begin), seconds(ran - built), seconds(Clock::now() - ran), length);
    }
    log_info(LOG, "[TtsShared] Decoded {} frames → {} samples ({} channels)", count, length,
             audio.shape()[1]);
    return samples;
}
