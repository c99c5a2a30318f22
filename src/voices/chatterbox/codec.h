// Between sound and what the Chatterbox language model works with.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <stop_token>
#include <vector>

#include "voices/chatterbox/sessions.h"

inline constexpr std::uint32_t CHATTERBOX_RATE = 24000; // of all sound that goes in or comes out

// A voice to clone, as its recording gave it.
struct EncodedReference {
    Tensor audio_features;            // [1, positions, width]: what the language model reads first
    std::vector<std::int64_t> tokens; // of the recording's own speech
    Tensor speaker_embeddings, speaker_features;
};

Result<EncodedReference> encode_reference(const ChatterboxSessions& sessions,
                                          const std::filesystem::path& reference, std::stop_token stop);

Result<std::vector<float>> decode_speech_tokens(const ChatterboxSessions& sessions,
                                                const EncodedReference& reference,
                                                std::span<const std::int64_t> tokens, std::stop_token stop);
