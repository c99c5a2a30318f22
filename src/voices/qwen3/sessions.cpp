/*
 * Loads what a Qwen3 model needs to run: five ONNX graphs and the embedding tables of its codes.
 * One loop walks over GRAPHS, whose entries say which path of the config belongs to which session,
 * so a new graph needs a new entry there and its two members. The tables follow, and last the
 * float types that the two generating graphs take, which are read from the loaded sessions. The
 * first failure ends the load and releases what was loaded before.
 */
#include "voices/qwen3/sessions.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "models/onnx_util.h"
#include "voices/float_tensor.h"
#include "voices/qwen3/frame.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::sessions";

// Pointers to members join a path in the config to its place in the sessions, which lets one loop
// serve all graphs.
struct Graph {
    const char* name;
    fs::path Qwen3Config::*path;
    std::unique_ptr<InferenceSession> Qwen3Sessions::*session;
    // The default in effect shows all outputs. The talker is held to 5, since it has two more for
    // each of its many layers.
    std::size_t outputs_to_log = 99;
};
constexpr Graph GRAPHS[] = {
    {"text_embed", &Qwen3Config::text_embed_path, &Qwen3Sessions::text_embed},
    {"talker_cache", &Qwen3Config::talker_cache_path, &Qwen3Sessions::talker_cache, 5},
    {"code_predictor", &Qwen3Config::code_predictor_path, &Qwen3Sessions::code_predictor},
    {"speaker_encoder", &Qwen3Config::speaker_encoder_path, &Qwen3Sessions::speaker_encoder},
    {"tok_decoder", &Qwen3Config::tok_decoder_path, &Qwen3Sessions::tok_decoder},
};

Result<EmbeddingRows> load_table(const fs::path& folder, const std::string& name)
{
    EmbeddingRows table = TRY(read_embedding_table(folder, name));
    log_info(LOG, "[TtsShared] {}: [{}, {}]", name, table.count(), table.width);
    return table;
}

const char* type_name(TensorType type)
{
    return type == TensorType::Float32 ? "f32" : type == TensorType::Float16 ? "f16" : "other";
}

// Shows where a model file does not fit this program.
void log_session_outputs(const Graph& graph, const std::vector<TensorInfo>& outputs)
{
    log_debug(LOG, "[TtsShared] {} outputs ({} total):", graph.name, outputs.size());
    for (std::size_t index = 0; index < std::min(outputs.size(), graph.outputs_to_log); index++)
        log_debug(LOG, "[TtsShared]   output[{}]: name={}, dtype={}", index, outputs[index].name,
                  type_name(outputs[index].type));
}

}

Result<Qwen3Sessions> load_qwen3_sessions(const Qwen3Config& config, std::stop_token stop)
{
    // The name of the folder alone decides: a path ending in "cpu_int4" turns on all
    // optimisations, any other name none.
    const std::string precision = config.precision_dir.filename().string();
    // Only these graphs are made to be optimised further.
    const bool optimized = precision == "cpu_int4";
    log_info(LOG, "[TtsShared] Loading all ONNX sessions from {}", config.precision_dir.string());
    log_info(LOG, "[TtsShared] precision={}, graph optimization={}", precision,
             optimized ? "All" : "Disable");

    Qwen3Sessions sessions{.config = config};
    for (const Graph& graph : GRAPHS) {
        const fs::path& file = config.*graph.path;
        log_info(LOG, "[TtsShared] Loading Qwen3 {} from {}", graph.name, file.string());
        auto session = TRY(load_onnx_session_file(
            file, "TtsShared", stop, optimized ? GraphOptimization::All : GraphOptimization::None));
        // Has to come before the move, which leaves this pointer empty.
        log_session_outputs(graph, session->outputs());
        sessions.*graph.session = std::move(session);
    }
    log_info(LOG, "[TtsShared] Loading FP32 embedding tables from {}", config.embeddings_dir.string());
    sessions.talker_codec_embedding = TRY(load_table(config.embeddings_dir, "talker_codec_embedding.npy"));
    // Runs from 0 to 14 for a frame of 16 codes, as the first code has the talker's own table.
    // Table 0 therefore belongs to the second code of a frame, and the order of this vector is
    // what next_input relies on.
    for (std::size_t index = 0; index + 1 < CODES_OF_A_FRAME; index++)
        sessions.cp_codec_embeddings.push_back(
            TRY(load_table(config.embeddings_dir, fmt::format("cp_codec_embedding_{}.npy", index))));
    log_info(LOG, "[TtsShared] All ONNX sessions + embedding tables loaded");
    // Replaces the defaults of the struct with what the graphs really take. TalkerCache makes its
    // tensors in this type, so a half-precision and a full-precision export both work.
    sessions.talker_cache_floats = float_input_type(*sessions.talker_cache);
    sessions.code_predictor_floats = float_input_type(*sessions.code_predictor);
    log_info(LOG, "[TtsShared] float input dtype: talker_cache={}, code_predictor={}",
             type_name(sessions.talker_cache_floats), type_name(sessions.code_predictor_floats));
    return sessions;
}
