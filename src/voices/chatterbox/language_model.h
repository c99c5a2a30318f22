// The Chatterbox language model: it reads a voice and a text and speaks it, one token after the other.
#pragma once

#include <cstdint>
#include <span>
#include <stop_token>
#include <vector>

#include "voices/chatterbox/sessions.h"

struct SpeechTokens {
    std::vector<std::int64_t> tokens;
    bool hit_stop_token = false; // false: it was still speaking when it had to end
};

// `audio_features` are those of the voice, `text_ids` those of encode_chatterbox_text(). The same seed gives
// the same tokens.
Result<SpeechTokens> generate_speech_tokens(const ChatterboxSessions& sessions, const Tensor& audio_features,
                                            std::span<const std::int64_t> text_ids, std::uint64_t seed,
                                            std::stop_token stop);
