#include "voices/moss/local_decoder.h"

#include <algorithm>

#include "base/log.h"
#include "base/system.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::local_decoder";

Tensor one_number(const std::int32_t& number)
{
    return Tensor::borrow<std::int32_t>({1}, {&number, 1});
}

struct Logits {
    Tensor text, audio; // audio: those of all codebooks, one after the other
};

// The text channel only says whether another frame follows. It chooses between two tokens.
Result<bool> speech_goes_on(const NativeConfig& config, const Tensor& logits, FrameContext& context)
{
    std::span<const float> all = TRY(read_output<float>(logits, "text_logits"));
    const auto slot = static_cast<std::size_t>(config.model.audio_assistant_slot_token_id);
    const auto end = static_cast<std::size_t>(config.model.audio_end_token_id);
    if (std::max(slot, end) >= all.size()) // so do negative ones
        return failure("text_logits holds {} values, none for the end of the speech", all.size());
    const float candidates[] = {all[slot], all[end]};
    if (context.step < 70 && environment_variable("TTS_NATIVE_DIAG"))
        log_info(LOG, "[TtsNative] [DIAG] f={:3} slot={:+.3f} end={:+.3f} diff(slot-end)={:+.3f}",
                 context.step, candidates[0], candidates[1], candidates[0] - candidates[1]);
    return TRY(sample_token(candidates, {.do_sample = config.do_sample, .temperature = 0.1f, .top_k = 50},
                            context.rng)) == 0;
}

Result<std::int32_t> sample_audio_code(const NativeConfig& config, const Tensor& logits, std::size_t codebook,
                                       FrameContext& context)
{
    std::span<const float> all = TRY(read_output<float>(logits, "audio_logits"));
    const std::size_t size = config.model.audio_codebook_sizes.front();
    if (all.size() / size <= codebook)
        return failure("audio_logits holds {} values, not {} for each codebook", all.size(), size);
    std::span<const float> own = all.subspan(codebook * size, size);
    std::vector<float> penalized(own.begin(), own.end());
    std::vector<std::int32_t>& past = context.past[codebook];
    apply_repetition_penalty(penalized, past, config.audio_repetition_penalty);
    const Sampling sampling{.do_sample = config.do_sample,
                            .temperature = config.audio_temperature,
                            .top_k = config.audio_top_k,
                            .top_p = config.audio_top_p};
    auto code = static_cast<std::int32_t>(TRY(sample_token(penalized, sampling, context.rng)));
    past.push_back(code);
    return code;
}

// What `local_cached_step` is told besides the state and its own cache, which starts empty at every frame.
struct LocalStep {
    std::int32_t text_token_id = 0, audio_token_id = 0, channel_index = 0;
    std::int32_t step_type = 0; // 0: text, 1: first codebook, 2: all later ones
    std::int32_t past_valid_lengths = 0;
};

class LocalCache
{
public:
    explicit LocalCache(const TtsMetaModelConfig& model)
        : m_key(Tensor::zeros(TensorType::Float32, {1, 0, static_cast<std::int64_t>(model.local_heads),
                                                    static_cast<std::int64_t>(model.local_head_dim)})),
          m_value(m_key)
    {}

    Result<Logits> run(InferenceSession& session, const Tensor& hidden, const LocalStep& step,
                       const std::stop_token& stop)
    {
        static const std::vector<std::string> OUTPUTS = {"text_logits", "audio_logits", "local_present_key_0",
                                                         "local_present_value_0"};
        auto outputs = session.run({{"global_hidden", hidden},
                                    {"text_token_id", one_number(step.text_token_id)},
                                    {"audio_token_id", one_number(step.audio_token_id)},
                                    {"channel_index", one_number(step.channel_index)},
                                    {"step_type", one_number(step.step_type)},
                                    {"past_valid_lengths", one_number(step.past_valid_lengths)},
                                    {"local_past_key_0", m_key},
                                    {"local_past_value_0", m_value}},
                                   OUTPUTS, stop);
        if (!outputs)
            return failure("local_cached_step failed: {}", outputs.error());
        for (std::size_t index : {2, 3})
            if ((*outputs)[index].shape().size() != 4)
                return failure("{} is not 4D", OUTPUTS[index]);
        m_key = (*outputs)[2];
        m_value = (*outputs)[3];
        return Logits{(*outputs)[0], (*outputs)[1]};
    }

private:
    Tensor m_key, m_value;
};

Result<std::optional<AudioFrame>> decode_cached(const NativeSessions& sessions, FrameContext& context,
                                                std::stop_token stop)
{
    const NativeConfig& config = sessions.config;
    LocalCache cache(config.model);
    auto run = [&](const LocalStep& step) {
        return cache.run(*sessions.local_cached_step, context.global_hidden, step, stop);
    };
    Logits logits = TRY(run({}));
    if (!TRY(speech_goes_on(config, logits.text, context)))
        return std::optional<AudioFrame>();

    AudioFrame frame{};
    for (std::size_t codebook = 0; codebook < config.model.n_vq; codebook++) {
        auto place = static_cast<std::int32_t>(codebook);
        logits =
            TRY(run(codebook == 0 ? LocalStep{.text_token_id = config.model.audio_assistant_slot_token_id,
                                              .step_type = 1,
                                              .past_valid_lengths = 1}
                                  : LocalStep{.audio_token_id = frame[codebook - 1],
                                              .channel_index = place - 1,
                                              .step_type = 2,
                                              .past_valid_lengths = place + 1}));
        frame[codebook] = TRY(sample_audio_code(config, logits.audio, codebook, context));
    }
    return std::optional(frame);
}

Result<std::optional<AudioFrame>> decode_uncached(const NativeSessions& sessions, FrameContext& context,
                                                  std::stop_token stop)
{
    const NativeConfig& config = sessions.config;
    std::vector<std::int32_t> chosen(config.model.n_vq - 1, config.model.audio_pad_token_id);
    auto run = [&](std::int32_t text_token) -> Result<Logits> {
        const Shape shape{1, static_cast<std::int64_t>(chosen.size())};
        auto outputs = sessions.local_decoder->run(
            {{"global_hidden", context.global_hidden},
             {"text_token_id", one_number(text_token)},
             {"audio_prefix_token_ids", Tensor::borrow<std::int32_t>(shape, chosen)}},
            {"text_logits", "audio_logits"}, stop);
        if (!outputs)
            return failure("local_decoder failed: {}", outputs.error());
        return Logits{(*outputs)[0], (*outputs)[1]};
    };
    Logits logits = TRY(run(0));
    if (!TRY(speech_goes_on(config, logits.text, context)))
        return std::optional<AudioFrame>();

    AudioFrame frame{};
    for (std::size_t codebook = 0; codebook < config.model.n_vq; codebook++) {
        logits = TRY(run(config.model.audio_assistant_slot_token_id));
        frame[codebook] = TRY(sample_audio_code(config, logits.audio, codebook, context));
        if (codebook < chosen.size())
            chosen[codebook] = frame[codebook];
    }
    return std::optional(frame);
}

// The model draws by itself, from numbers that it is given.
Result<std::optional<AudioFrame>> decode_fixed(const NativeSessions& sessions, FrameContext& context,
                                               std::stop_token stop)
{
    const std::size_t codebooks = sessions.config.model.n_vq;
    const std::size_t size = sessions.config.model.audio_codebook_sizes.front();
    std::vector<std::int32_t> seen(codebooks * size);
    for (std::size_t codebook = 0; codebook < codebooks; codebook++)
        for (std::int32_t code : context.past[codebook])
            if (static_cast<std::size_t>(code) < size)
                seen[codebook * size + static_cast<std::size_t>(code)] = 1;
    auto draw = [&] {
        return static_cast<float>(std::min(rng_next_f64(context.rng) * 0.99999994, 0.99999994));
    };
    const float assistant_random = draw();
    std::vector<float> audio_random(codebooks);
    std::ranges::generate(audio_random, draw);

    const auto count = static_cast<std::int64_t>(codebooks);
    auto outputs = sessions.local_fixed_sampled_frame->run(
        {{"global_hidden", context.global_hidden},
         {"repetition_seen_mask",
          Tensor::borrow<std::int32_t>({1, count, static_cast<std::int64_t>(size)}, seen)},
         {"assistant_random_u", Tensor::borrow<float>({1}, {&assistant_random, 1})},
         {"audio_random_u", Tensor::borrow<float>({1, count}, audio_random)}},
        {"should_continue", "frame_token_ids"}, stop);
    if (!outputs)
        return failure("local_fixed_sampled_frame failed: {}", outputs.error());
    auto should_continue = TRY(read_output<std::int32_t>((*outputs)[0], "should_continue"));
    auto codes = TRY(read_output<std::int32_t>((*outputs)[1], "frame_token_ids"));
    if (should_continue.empty() || should_continue.front() == 0)
        return std::optional<AudioFrame>();

    AudioFrame frame{};
    std::ranges::copy(codes.first(std::min(codes.size(), frame.size())), frame.begin());
    for (std::size_t codebook = 0; codebook < codebooks; codebook++)
        context.past[codebook].push_back(frame[codebook]);
    return std::optional(frame);
}

}

Result<FrameDecoder> choose_frame_decoder(const NativeSessions& sessions)
{
    const bool wants_full = sessions.config.sample_mode == SampleMode::Full;
    if (wants_full && sessions.local_cached_step)
        return decode_cached;
    if (!sessions.local_fixed_sampled_frame && !sessions.local_decoder)
        return failure(
            "No frame generation session available. FP16 model requires "
            "local_fixed_sampled_frame; FP32 model works with local_cached_step or local_decoder.");
    if (wants_full)
        log_warn(LOG,
                 "[TtsNative] sample_mode=Full requested but local_cached_step not available. Falling "
                 "back to local_fixed_sampled_frame (Fixed mode). For best quality, use the FP32 model.");
    return sessions.local_fixed_sampled_frame ? decode_fixed : decode_uncached;
}
