/*
 * Runs the large graph step by step while keeping its keys and values, so that a new row does not
 * need the earlier ones to be read again. read feeds the new rows together with the stored
 * tensors, takes logits and hidden state from the last row, and has keep_present store the grown
 * tensors for the next call. The names of inputs and outputs are kept in the same order, which is
 * what ties an output to the input it becomes.
 */
#include "voices/qwen3/talker_cache.h"

#include <algorithm>

#include "base/log.h"
#include "voices/float_tensor.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::talker";

constexpr std::size_t LAYERS = 28;

// The names that the model's export gave its caches: a key and a value for each layer.
struct TalkerCacheNames {
    // The first layer's names do not follow the pattern of the others and are given by hand.
    std::vector<std::string> input_names{"past_kv", "past_kv_0_1"};
    std::vector<std::string> output_names{"present", "cat_62"};

    TalkerCacheNames()
    {
        for (std::size_t layer = 1; layer < LAYERS; layer++)
            for (std::size_t part : {0, 1}) {
                input_names.push_back(fmt::format("past_kv_{}_{}", layer, part));
                // Layer 1 gives cat_67 and cat_68, layer 27 cat_223 and cat_224. With the first
                // layer that makes 56 names in each list.
                output_names.push_back(fmt::format("cat_{}", 6 * layer + 61 + part));
            }
    }
};

const TalkerCacheNames& cache_names()
{
    // Built at the first call and shared by all caches afterwards.
    static const TalkerCacheNames names;
    return names;
}

std::string logits_name(const InferenceSession& session)
{
    // An export with this output is asked for it by name; the rest of the code treats both kinds
    // alike.
    const bool quantized =
        std::ranges::find(session.outputs(), "logits_Q4", &TensorInfo::name) != session.outputs().end();
    return quantized ? "logits_Q4" : "logits";
}

}

TalkerCache::TalkerCache(const Qwen3Sessions& sessions) : m_sessions(sessions)
{
    constexpr std::int64_t HEADS = 8;
    const auto width = static_cast<std::int64_t>(sessions.config.talker.head_dim);
    // The third dimension counts the rows read and starts at zero, so the first run gets an empty
    // past and needs no graph of its own.
    m_past.assign(cache_names().input_names.size(),
                  Tensor::zeros(sessions.talker_cache_floats, {1, HEADS, 0, width}));
}

Result<TalkerState> TalkerCache::read(const EmbeddingRows& rows, std::stop_token stop)
{
    const auto count = static_cast<std::int64_t>(rows.count());
    std::vector<std::int64_t> positions;
    // The graph takes positions on three axes, which are all the same here. After 10 rows a single
    // new one gives 10, 10, 10.
    for (int axis = 0; axis < 3; axis++)
        for (std::int64_t row = 0; row < count; row++)
            positions.push_back(m_length + row);
    // Covers the past as well as the new rows: 11 ones in that example. Mask, positions and rows
    // are borrowed by the tensors and must live until the run ends.
    const std::vector<std::int64_t> mask(static_cast<std::size_t>(m_length + count), 1);
    const Tensor embeds =
        Tensor::borrow<float>({1, count, static_cast<std::int64_t>(rows.width)}, rows.values);

    std::vector<NamedTensor> inputs = {
        {"inputs_embeds", with_float_type(embeds, m_sessions.talker_cache_floats)},
        {"position_ids", Tensor::borrow<std::int64_t>({3, 1, count}, positions)},
        {"attention_mask", Tensor::borrow<std::int64_t>({1, m_length + count}, mask)}};
    for (std::size_t index = 0; index < m_past.size(); index++)
        inputs.push_back({cache_names().input_names[index], m_past[index]});
    std::vector<std::string> names = cache_names().output_names;
    // Logits and hidden state go to the front, so the caches begin at output 2, where the subspan
    // below starts.
    names.insert(names.begin(), {logits_name(*m_sessions.talker_cache), "hidden_states"});

    auto outputs = m_sessions.talker_cache->run(inputs, names, stop);
    if (!outputs)
        return failure("talker_cache step failed: {}", outputs.error());
    TalkerState state;
    state.logits = TRY(read_last_row((*outputs)[0], names[0]));
    state.hidden = TRY(read_last_row((*outputs)[1], names[1]));
    TRY(keep_present(std::span(*outputs).subspan(2)));
    // Moves on after the new tensors are stored, so that the next positions and mask fit the
    // length of the past.
    m_length += count;
    return state;
}

// The tensors go back into the next run as they are.
Result<> TalkerCache::keep_present(std::span<const Tensor> present)
{
    const TensorType wanted = m_sessions.talker_cache_floats;
    for (std::size_t index = 0; index < present.size(); index++) {
        const std::string& name = cache_names().output_names[index];
        const TensorType type = present[index].type();
        // Full precision is accepted from a half-precision graph and converted below, because the
        // next run takes its past in the wanted type.
        if (type != wanted && type != TensorType::Float32)
            return failure("{} neither f32 nor expected f16", name);
        if (present[index].shape().size() != 4)
            return failure("{} not 4D", name);
        if (type != wanted)
            log_warn(LOG, "[TtsQwen3] extract_kv({}): got f32 from fp16 session, converting", name);
        m_past[index] = with_float_type(present[index], wanted);
    }
    return {};
}
