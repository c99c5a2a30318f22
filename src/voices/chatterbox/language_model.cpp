#include "voices/chatterbox/language_model.h"

#include <chrono>

#include "base/log.h"
#include "voices/chatterbox/tokenizer.h"
#include "voices/float_tensor.h"
#include "voices/sampling.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr const char* LOG = "lumastra_lib::services::tts_chatterbox::engine";
constexpr std::size_t LAYERS = 30, MOST_STEPS = 1000;
constexpr std::int64_t HEADS = 16, HEAD_SIZE = 64;
constexpr float LIVELINESS = 0.5;

// "past_key_values.0.key", "past_key_values.0.value", "past_key_values.1.key", ...
std::vector<std::string> cache_names(std::string_view when)
{
    std::vector<std::string> names;
    for (std::size_t layer = 0; layer < LAYERS; layer++)
        for (std::string_view kind : {"key", "value"})
            names.push_back(fmt::format("{}.{}.{}", when, layer, kind));
    return names;
}

Result<Tensor> embed_tokens(const ChatterboxSessions& sessions, std::span<const std::int64_t> ids,
                            std::span<const std::int64_t> positions, const std::stop_token& stop)
{
    const Shape shape{1, static_cast<std::int64_t>(ids.size())};
    auto outputs =
        sessions.embed_tokens->run({{"input_ids", Tensor::borrow(shape, ids)},
                                    {"position_ids", Tensor::borrow(shape, positions)},
                                    {"exaggeration", Tensor::borrow<float>({1}, {&LIVELINESS, 1})}},
                                   {"inputs_embeds"}, stop);
    if (!outputs)
        return failure("embed_tokens failed: {}", outputs.error());
    if (outputs->front().shape().size() != 3)
        return failure("inputs_embeds not 3D");
    return std::move(outputs->front());
}

// The voice, then the text.
Result<Tensor> embed_request(const ChatterboxSessions& sessions, const Tensor& audio_features,
                             std::span<const std::int64_t> text_ids, const std::stop_token& stop)
{
    std::vector<std::int64_t> positions;
    for (std::int64_t id : text_ids)
        positions.push_back(id >= START_SPEECH ? 0 : static_cast<std::int64_t>(positions.size()) - 1);
    const Tensor text = TRY(embed_tokens(sessions, text_ids, positions, stop));
    const Shape &voice_shape = audio_features.shape(), &text_shape = text.shape();
    if (voice_shape[0] != text_shape[0] || voice_shape[2] != text_shape[2])
        return failure("prefill concat failed: [{}] does not go with [{}]", fmt::join(voice_shape, ", "),
                       fmt::join(text_shape, ", "));
    std::vector<float> rows = TRY(read_floats(audio_features, "audio_features"));
    const std::vector<float> text_rows = TRY(read_floats(text, "inputs_embeds"));
    rows.insert(rows.end(), text_rows.begin(), text_rows.end());
    return Tensor::own<float>({1, voice_shape[1] + text_shape[1], voice_shape[2]}, std::move(rows));
}

// The model with its memory of what it has read.
class Reader
{
public:
    Reader(const ChatterboxSessions& sessions, std::stop_token stop)
        : m_sessions(sessions), m_stop(std::move(stop)), m_output_names(cache_names("present"))
    {
        const Tensor nothing = Tensor::zeros(TensorType::Float16, {1, HEADS, 0, HEAD_SIZE});
        m_inputs = {{"inputs_embeds", nothing}, {"attention_mask", nothing}};
        for (std::string& name : cache_names("past_key_values"))
            m_inputs.push_back({std::move(name), nothing});
        m_output_names.insert(m_output_names.begin(), "logits");
    }

    // Gives how likely each token is to come next.
    Result<std::vector<float>> read(const Tensor& embeds)
    {
        const Clock::time_point begin = Clock::now();
        m_mask.resize(m_mask.size() + static_cast<std::size_t>(embeds.shape()[1]), 1);
        m_inputs[0].tensor = with_float_type(embeds, m_sessions.embeds_floats);
        m_inputs[1].tensor =
            Tensor::borrow<std::int64_t>({1, static_cast<std::int64_t>(m_mask.size())}, m_mask);
        auto outputs = m_sessions.language_model->run(m_inputs, m_output_names, m_stop);
        if (!outputs)
            return failure("language_model step {} failed: {}", m_steps, outputs.error());
        std::vector<float> logits = TRY(read_last_row(outputs->front(), "logits"));
        for (std::size_t index = 1; index < outputs->size(); index++)
            m_inputs[index + 1].tensor = TRY(keep_cache((*outputs)[index], m_output_names[index]));
        (m_steps++ == 0 ? m_first_time : m_later_time) += Clock::now() - begin;
        return logits;
    }

    void log_times() const
    {
        log_info(LOG, "[TtsChatterbox] LM timing: prefill {:.0f}ms, decode avg {:.1f}ms/token (LM={})",
                 m_first_time.count(), m_later_time.count() / static_cast<double>(std::max(m_steps, 2uz) - 1),
                 m_sessions.lm_precision);
    }

private:
    // Handed back as it is, unless the model gives another type than it takes.
    Result<Tensor> keep_cache(const Tensor& cache, std::string_view name)
    {
        if (cache.type() != TensorType::Float16 && cache.type() != TensorType::Float32)
            return failure("{} not f16 (or f32)", name);
        if (cache.shape().size() != 4)
            return failure("{} {} not 4D", name, cache.type() == TensorType::Float16 ? "f16" : "f32");
        if (cache.type() == TensorType::Float32 && !std::exchange(m_has_warned, true))
            log_warn(LOG,
                     "[TtsChatterbox] The model gives {} and maybe more as f32 instead of f16; converting",
                     name);
        return with_float_type(cache, TensorType::Float16);
    }

    const ChatterboxSessions& m_sessions;
    std::stop_token m_stop;
    std::vector<std::string> m_output_names;
    std::vector<NamedTensor> m_inputs;
    std::vector<std::int64_t> m_mask; // a 1 for each position read
    std::size_t m_steps = 0;
    Milliseconds m_first_time{}, m_later_time{};
    bool m_has_warned = false;
};

}

Result<SpeechTokens> generate_speech_tokens(const ChatterboxSessions& sessions, const Tensor& audio_features,
                                            std::span<const std::int64_t> text_ids, std::uint64_t seed,
                                            std::stop_token stop)
{
    constexpr Sampling SAMPLING{.temperature = 0.8f, .min_p = 0.05f};
    Reader reader(sessions, stop);
    SeededRng rng = seeded_rng(seed);
    std::vector<std::int32_t> spoken = {START_SPEECH};
    Tensor next = TRY(embed_request(sessions, audio_features, text_ids, stop));
    for (;;) {
        std::vector<float> logits = TRY(reader.read(next));
        apply_repetition_penalty(logits, spoken, 1.2f);
        spoken.push_back(static_cast<std::int32_t>(TRY(sample_token(logits, SAMPLING, rng))));
        if (spoken.back() == STOP_SPEECH || spoken.size() > MOST_STEPS)
            break;
        const std::int64_t id = spoken.back(), position = static_cast<std::int64_t>(spoken.size()) - 1;
        next = TRY(embed_tokens(sessions, {&id, 1}, {&position, 1}, stop));
    }
    reader.log_times();
    const bool hit_stop_token = spoken.back() == STOP_SPEECH;
    if (!hit_stop_token)
        log_warn(LOG, "[TtsChatterbox] Generation hit {}-token cap without stop token; audio may loop",
                 MOST_STEPS);
    // Neither the token before the speech nor the last one is heard, and of some the decoder knows no sound.
    std::vector<std::int64_t> heard(spoken.begin() + 1, spoken.end() - 1);
    std::erase_if(heard, [](std::int64_t id) { return id >= START_SPEECH; });
    return SpeechTokens{std::move(heard), hit_stop_token};
}
