// What a MOSS model folder says of itself: its manifest and the two meta files that the manifest names.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

// How the codes of a frame are chosen: by the model's own fused graph or here, with all settings.
enum class SampleMode { Greedy, Fixed, Full };

struct TtsMetaModelConfig {
    std::uint64_t n_vq = 0;      // codebooks: audio codes of one frame
    std::uint64_t row_width = 0; // of what the model reads at one position: a text token, then audio codes
    std::uint64_t hidden_size = 0;
    std::uint64_t global_layers = 0, global_heads = 0, head_dim = 0;
    std::uint64_t local_layers = 0, local_heads = 0, local_head_dim = 0;
    std::uint64_t vocab_size = 0;
    std::vector<std::uint64_t> audio_codebook_sizes; // the first holds for all
    std::int32_t audio_pad_token_id = 0;             // fills what carries no code
    std::int32_t pad_token_id = 0;
    std::int32_t im_start_token_id = 0, im_end_token_id = 0;
    std::int32_t audio_start_token_id = 0, audio_end_token_id = 0;
    std::int32_t audio_user_slot_token_id = 0;      // beside a frame of the reference voice
    std::int32_t audio_assistant_slot_token_id = 0; // beside a spoken frame: the speech goes on
};

struct CodecConfig {
    std::uint32_t sample_rate = 0; // of all sound that goes in or comes out
    std::uint64_t channels = 0, downsample_rate = 0, num_quantizers = 0;
};

// Token ids around the reference voice and the text of a request.
struct PromptTemplates {
    std::vector<std::int32_t> user_prompt_prefix_token_ids;
    std::vector<std::int32_t> user_prompt_after_reference_token_ids;
    std::vector<std::int32_t> assistant_prompt_prefix_token_ids;
};

struct NativeConfig {
    std::filesystem::path model_dir;
    std::filesystem::path codec_dir;
    std::filesystem::path tokenizer_path;
    std::filesystem::path prefill_path, decode_step_path;
    std::optional<std::filesystem::path> local_decoder_path;
    std::optional<std::filesystem::path> local_cached_step_path;
    std::optional<std::filesystem::path> local_fixed_sampled_frame_path;
    std::filesystem::path codec_encode_path, codec_decode_full_path;

    TtsMetaModelConfig model;
    CodecConfig codec_config;
    PromptTemplates prompt_templates;

    std::uint64_t max_new_frames = 0; // of one piece of text
    bool do_sample = true;
    float audio_temperature = 0.8f;
    std::uint64_t audio_top_k = 25;
    float audio_top_p = 0.95f;
    float audio_repetition_penalty = 1.2f;
    SampleMode sample_mode = SampleMode::Full;
};

// Whether the graphs exist shows only when they are opened.
Result<NativeConfig> load_native_config(const std::filesystem::path& model_dir);
