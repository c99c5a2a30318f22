#include "voices/moss/sessions.h"

#include "base/files.h"
#include "base/log.h"
#include "models/onnx_util.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";
constexpr const char* CODEC_LOG = "lumastra_lib::services::tts_native::codec";

using Session = std::unique_ptr<InferenceSession>;

Result<Session> open_graph(const fs::path& file)
{
    return load_onnx_session_file(file, "TtsShared");
}

Result<Session> open_optional_graph(const std::optional<fs::path>& file)
{
    return file ? open_graph(*file) : Session();
}

Result<Session> open_codec_graph(const char* name, const fs::path& file)
{
    log_info(CODEC_LOG, "[TtsShared] Loading {} from {}", name, file.string());
    return open_graph(file);
}

}

Result<NativeSessions> load_native_sessions(const fs::path& model_dir)
{
    log_info(LOG, "[TtsNative] Loading all sessions from {}", model_dir.string());
    NativeSessions sessions;
    sessions.config = TRY(load_native_config(model_dir));
    const NativeConfig& config = sessions.config;
    sessions.tokenizer = TRY(load_native_tokenizer(config.tokenizer_path));
    sessions.prefill = TRY(open_graph(config.prefill_path));
    sessions.decode_step = TRY(open_graph(config.decode_step_path));
    sessions.local_decoder = TRY(open_optional_graph(config.local_decoder_path));
    sessions.local_cached_step = TRY(open_optional_graph(config.local_cached_step_path));
    sessions.local_fixed_sampled_frame = TRY(open_optional_graph(config.local_fixed_sampled_frame_path));
    sessions.codec_encode = TRY(open_codec_graph("encode", config.codec_encode_path));
    sessions.codec_decode_full = TRY(open_codec_graph("decode_full", config.codec_decode_full_path));
    sessions.codec_decode_step = TRY(open_codec_graph("decode_step", config.codec_decode_step_path));
    log_info(LOG, "[TtsNative] All sessions loaded");
    return sessions;
}
