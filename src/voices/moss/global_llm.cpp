#include "voices/moss/global_llm.h"

#include <algorithm>

#include "base/log.h"
#include "base/system.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::global_llm";
constexpr const char* FRAME_LOG = "lumastra_lib::services::tts_native::local_decoder";

// "past_key_0", "past_value_0", "past_key_1", ...
std::vector<std::string> cache_names(std::string_view when)
{
    std::vector<std::string> names;
    for (std::size_t layer = 0; layer < GLOBAL_LAYERS; layer++)
        for (std::string_view kind : {"key", "value"})
            names.push_back(fmt::format("{}_{}_{}", when, kind, layer));
    return names;
}

std::vector<std::string> output_names()
{
    std::vector<std::string> names = cache_names("present");
    names.insert(names.begin(), "global_hidden");
    return names;
}

Result<Tensor> newest_position(const Tensor& global_hidden, std::size_t width)
{
    std::span<const float> all = TRY(read_output<float>(global_hidden, "global_hidden"));
    if (global_hidden.shape().size() != 3)
        return failure("global_hidden is not 3D");
    if (static_cast<std::size_t>(global_hidden.shape()[2]) != width || all.empty())
        return failure("global_hidden does not hold rows of {} values", width);
    std::span<const float> newest = all.last(width);
    return Tensor::own<float>({1, static_cast<std::int64_t>(width)}, {newest.begin(), newest.end()});
}

}

FrameGenerator::FrameGenerator(const NativeSessions& sessions, std::uint64_t seed, std::stop_token stop)
    : m_sessions(&sessions), m_stop(std::move(stop)), m_context{.rng = seeded_rng(seed)}
{
    m_context.past.resize(sessions.config.model.n_vq);
}

Result<FrameGenerator> FrameGenerator::start(const NativeSessions& sessions, const Tensor& input_ids,
                                             std::uint64_t seed, std::stop_token stop)
{
    FrameGenerator generator(sessions, seed, std::move(stop));
    TRY(generator.prefill(input_ids));
    generator.m_decode_frame = TRY(choose_frame_decoder(sessions));
    return generator;
}

Result<bool> FrameGenerator::generate_frames(std::size_t budget)
{
    bool is_over = false;
    while (m_frames.size() < budget) {
        m_context.step = m_frames.size();
        std::optional<AudioFrame> frame = TRY(m_decode_frame(*m_sessions, m_context, m_stop));
        if (!frame) {
            log_info(FRAME_LOG, "[TtsNative] Stopping generation at step {} (text end token)",
                     m_frames.size());
            is_over = true;
            break;
        }
        TRY(decode_step(*frame));
        m_frames.push_back(*frame);
    }
    if (environment_variable("TTS_NATIVE_DIAG"))
        log_info(FRAME_LOG, "[TtsNative] [DIAG] pass frames={} budget={} stopped_by_eos={}", m_frames.size(),
                 budget, is_over);
    log_info(FRAME_LOG, "[TtsNative] Generated {} frames ({})", m_frames.size(),
             is_over ? "end token" : "budget exhausted, may be truncated");
    return is_over;
}

Result<> FrameGenerator::prefill(const Tensor& input_ids)
{
    m_valid_length = static_cast<std::int32_t>(input_ids.shape()[1]);
    log_info(LOG, "[TtsNative] Prefill: seq_len={}", m_valid_length);
    const std::vector<std::int32_t> mask(static_cast<std::size_t>(m_valid_length), 1);
    TRY(run(*m_sessions->prefill, "prefill",
            {{"input_ids", input_ids},
             {"attention_mask", Tensor::borrow<std::int32_t>({1, m_valid_length}, mask)}}));
    log_info(LOG, "[TtsNative] KV cache initialized from prefill: seq_len={}", m_cache.front().shape()[1]);
    return {};
}

// Tells the model what it has just spoken.
Result<> FrameGenerator::decode_step(const AudioFrame& frame)
{
    static const std::vector<std::string> CACHE_NAMES = cache_names("past");
    const TtsMetaModelConfig& model = m_sessions->config.model;
    std::vector<std::int32_t> row(model.row_width, model.audio_pad_token_id);
    row[0] = model.audio_assistant_slot_token_id;
    std::copy_n(frame.begin(), model.n_vq, row.begin() + 1);

    std::vector<NamedTensor> inputs = {
        {"input_ids", Tensor::borrow<std::int32_t>({1, 1, static_cast<std::int64_t>(row.size())}, row)},
        {"past_valid_lengths", Tensor::borrow<std::int32_t>({1}, {&m_valid_length, 1})}};
    for (std::size_t index = 0; index < CACHE_NAMES.size(); index++)
        inputs.push_back({CACHE_NAMES[index], m_cache[index]});
    TRY(run(*m_sessions->decode_step, "decode_step", inputs));
    m_valid_length++;
    return {};
}

Result<> FrameGenerator::run(InferenceSession& session, const char* name,
                             const std::vector<NamedTensor>& inputs)
{
    static const std::vector<std::string> OUTPUTS = output_names();
    auto outputs = session.run(inputs, OUTPUTS, m_stop);
    if (!outputs)
        return failure("{} failed: {}", name, outputs.error());
    for (std::size_t index = 1; index < outputs->size(); index++)
        if ((*outputs)[index].shape().size() != 4)
            return failure("{} is not 4D", OUTPUTS[index]);
    m_context.global_hidden = TRY(newest_position(outputs->front(), m_sessions->config.model.hidden_size));
    m_cache.assign(outputs->begin() + 1, outputs->end());
    return {};
}
