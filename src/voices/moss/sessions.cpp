/*
 * Loads a MOSS model folder into one NativeSessions: first the configuration, then the tokenizer
 * and the graphs at the paths that it names. A step that fails ends the loading with its error, so
 * a caller gets a whole set or none.
 */
#include "voices/moss/sessions.h"

#include "base/files.h"
#include "base/log.h"
#include "models/onnx_util.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::synthesis";

}

Result<NativeSessions> load_native_sessions(const fs::path& model_dir, std::stop_token stop)
{
    log_info(LOG, "[TtsNative] Loading all sessions from {}", model_dir.string());
    auto open = [&](const fs::path& file) { return load_onnx_session_file(file, "TtsShared", stop); };
    NativeSessions sessions;
    sessions.config = TRY(load_native_config(model_dir));
    const NativeConfig& config = sessions.config;
    sessions.tokenizer = TRY(load_native_tokenizer(config.tokenizer_path));
    // It has the weights of `decode_step` and runs once for each text.
    sessions.prefill = TRY(load_onnx_session_file(config.prefill_path, "TtsShared", stop,
                                                  GraphOptimization::All, Weights::InTheirFile));
    sessions.decode_step = TRY(open(config.decode_step_path));
    // The order is the preference: a folder with both a cached step and a local decoder gets only
    // the cached step. The other pointers stay null, and so do all three when the configuration
    // names none of them.
    if (config.local_cached_step_path)
        sessions.local_cached_step = TRY(open(*config.local_cached_step_path));
    else if (config.local_fixed_sampled_frame_path)
        sessions.local_fixed_sampled_frame = TRY(open(*config.local_fixed_sampled_frame_path));
    else if (config.local_decoder_path)
        sessions.local_decoder = TRY(open(*config.local_decoder_path));
    sessions.codec_encode = TRY(open(config.codec_encode_path));
    sessions.codec_decode_full = TRY(open(config.codec_decode_full_path));
    log_info(LOG, "[TtsNative] All sessions loaded");
    return sessions;
}
