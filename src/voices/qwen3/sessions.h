// A Qwen3 model, loaded: its graphs, the tables of its codes and what its folder says of them.
#pragma once

#include <filesystem>
#include <memory>
#include <vector>

#include "models/inference.h"
#include "voices/qwen3/config.h"
#include "voices/qwen3/embedding_rows.h"

struct Qwen3Sessions {
    Qwen3Config config;
    std::unique_ptr<InferenceSession> text_embed;
    std::unique_ptr<InferenceSession> talker_cache;   // the large model, with a memory of what it has read
    std::unique_ptr<InferenceSession> code_predictor; // from its state to the other codes of a frame
    std::unique_ptr<InferenceSession> speaker_encoder;
    std::unique_ptr<InferenceSession> tok_decoder; // from codes to sound
    TensorType talker_cache_floats = TensorType::Float16, code_predictor_floats = TensorType::Float16;

    EmbeddingRows talker_codec_embedding;           // for the first code of a frame
    std::vector<EmbeddingRows> cp_codec_embeddings; // for each of the others
};

Result<Qwen3Sessions> load_qwen3_sessions(const Qwen3Config& config, std::stop_token stop = {});
