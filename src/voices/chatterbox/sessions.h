// A Chatterbox model, loaded: its graphs.
#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "models/inference.h"

struct ChatterboxSessions {
    std::unique_ptr<InferenceSession> speech_encoder;      // from a recording to its voice
    std::unique_ptr<InferenceSession> embed_tokens;        // from tokens to what the language model reads
    std::unique_ptr<InferenceSession> language_model;      // speaks, one token after the other
    std::unique_ptr<InferenceSession> conditional_decoder; // from tokens to sound
    std::string_view lm_precision;                         // "q4f16" or "fp16"
    TensorType embeds_floats = TensorType::Float32;        // what the language model reads
};

Result<ChatterboxSessions> load_chatterbox_sessions(const std::filesystem::path& model_folder,
                                                    std::stop_token stop = {});
