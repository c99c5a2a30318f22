#include "voices/chatterbox/sessions.h"

#include "base/files.h"
#include "base/log.h"
#include "models/onnx_util.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_chatterbox::engine";

Result<std::unique_ptr<InferenceSession>> open_graph(const fs::path& folder, std::string_view name,
                                                     std::stop_token stop)
{
    return load_onnx_session_file(folder / fmt::format("{}.onnx", name), "TtsChatterbox", std::move(stop));
}

Result<std::string_view> choose_precision(const fs::path& folder)
{
    if (path_exists(folder / "language_model_q4f16.onnx"))
        return "q4f16";
    if (!path_exists(folder / "language_model_fp16.onnx"))
        return failure("Missing Chatterbox language model in {} (need language_model_q4f16.onnx or "
                       "language_model_fp16.onnx)",
                       folder.string());
    log_warn(LOG, "[TtsChatterbox] q4f16 LM not found, falling back to fp16 (~4x larger)");
    return "fp16";
}

Result<TensorType> embeds_type(const InferenceSession& language_model)
{
    if (language_model.inputs().empty())
        return failure("Unexpected Chatterbox LM inputs_embeds dtype: there is no input");
    const TensorInfo& input = language_model.inputs().front();
    if (input.type != TensorType::Float32 && input.type != TensorType::Float16)
        return failure("Unexpected Chatterbox LM inputs_embeds dtype: {} holds neither f32 nor f16",
                       input.name);
    return input.type;
}

}

Result<ChatterboxSessions> load_chatterbox_sessions(const fs::path& model_folder, std::stop_token stop)
{
    const fs::path folder = model_folder / "onnx";
    ChatterboxSessions sessions;
    sessions.lm_precision = TRY(choose_precision(folder));
    log_info(LOG, "[TtsChatterbox] Loading sessions from {} (LM={})", model_folder.string(),
             sessions.lm_precision);
    sessions.language_model =
        TRY(open_graph(folder, fmt::format("language_model_{}", sessions.lm_precision), stop));
    sessions.embeds_floats = TRY(embeds_type(*sessions.language_model));
    sessions.speech_encoder = TRY(open_graph(folder, "speech_encoder", stop));
    sessions.embed_tokens = TRY(open_graph(folder, "embed_tokens", stop));
    sessions.conditional_decoder = TRY(open_graph(folder, "conditional_decoder", stop));
    log_info(LOG, "[TtsChatterbox] Sessions ready (LM={}, embeds_f16={})", sessions.lm_precision,
             sessions.embeds_floats == TensorType::Float16);
    return sessions;
}
