// A MOSS model, loaded: its tokenizer, its graphs and what its folder says of them.
#pragma once

#include <filesystem>
#include <memory>

#include "models/inference.h"
#include "voices/moss/config.h"
#include "voices/moss/tokenizer.h"

struct NativeSessions {
    NativeTokenizer tokenizer;
    NativeConfig config;
    // The large model reads the request once, then one row for each frame.
    std::unique_ptr<InferenceSession> prefill, decode_step;
    // Three ways from its state to a frame's codes, of which only the best that the folder has is loaded.
    std::unique_ptr<InferenceSession> local_cached_step, local_fixed_sampled_frame, local_decoder;
    std::unique_ptr<InferenceSession> codec_encode, codec_decode_full;
};

Result<NativeSessions> load_native_sessions(const std::filesystem::path& model_dir,
                                            std::stop_token stop = {});
