// The Qwen3 talker: from a text and a voice to frames of codes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stop_token>
#include <string_view>
#include <vector>

#include "voices/qwen3/codec.h"
#include "voices/qwen3/sessions.h"
#include "voices/qwen3/tokenizer.h"

struct TalkerTask {
    std::string_view text;
    std::string_view language; // "de"; one that the model does not know, it hears from the text
    const SpeakerEmbedding& speaker;
    std::size_t max_new_frames = 0;
    std::uint64_t seed = 0;
};

struct SpokenCodes {
    std::vector<CodeFrame> frames;
    bool is_over = false; // false: the model was still speaking
};

Result<SpokenCodes> run_talker(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer,
                               const TalkerTask& task, std::stop_token stop);
