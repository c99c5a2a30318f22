// What a Qwen3 model folder says of itself: which precision it has, where its files are, what its tokens
// mean.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>

#include "base/result.h"

struct Qwen3TalkerConfig {
    std::uint64_t hidden_size = 1024; // the width of every row that the talker reads
    std::uint64_t num_hidden_layers = 28, num_attention_heads = 16, num_key_value_heads = 8, head_dim = 128;
    std::uint64_t vocab_size = 3072, text_vocab_size = 151936;
    std::uint64_t num_code_groups = 16;
    std::int64_t codec_bos_id = 2149, codec_eos_token_id = 2150, codec_pad_id = 2148;
    std::int64_t codec_think_id = 2154, codec_nothink_id = 2155;
    std::int64_t codec_think_bos_id = 2156, codec_think_eos_id = 2157;
    std::map<std::string, std::int64_t> codec_language_id; // by English names: "german"
    std::uint64_t code_predictor_vocab_size = 2048;
};

struct Qwen3Config {
    std::filesystem::path model_dir;
    std::filesystem::path precision_dir; // "cpu_int4", "cpu_fp16" or "cpu_fp32" in it
    std::filesystem::path text_embed_path, talker_cache_path, code_predictor_path;
    std::filesystem::path speaker_encoder_path, tok_decoder_path;
    std::filesystem::path tok_encoder_path; // belongs to the model; nothing here needs it
    std::filesystem::path embeddings_dir;
    std::filesystem::path vocab_path, merges_path, tokenizer_config_path;

    std::int64_t tts_bos_token_id = 151672, tts_eos_token_id = 151673, tts_pad_token_id = 151671;
    std::int64_t im_start_token_id = 151644, im_end_token_id = 151645, assistant_token_id = 77091;
    Qwen3TalkerConfig talker;
    std::uint32_t output_sample_rate = 24000; // of all sound that goes in or comes out
};

// Every file named is there; whether it loads shows only when it is opened.
Result<Qwen3Config> load_qwen3_config(const std::filesystem::path& model_dir);
