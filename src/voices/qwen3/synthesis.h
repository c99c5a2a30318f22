// One text in a cloned voice: what the Qwen3 engine does in one attempt.
#pragma once

#include <cstddef>
#include <stop_token>
#include <string>
#include <string_view>

#include "voices/engine.h"
#include "voices/qwen3/codec.h"
#include "voices/qwen3/sessions.h"
#include "voices/qwen3/tokenizer.h"

struct Qwen3Speaker {
    SpeakerEmbedding embedding;
    std::string language;
};

// How many frames the model may speak for a text.
std::size_t frame_budget(std::string_view text);

Result<Speech> synthesize_segment(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer,
                                  const Qwen3Speaker& speaker, const SpeechTask& task, std::stop_token stop);

// Whether an attempt is good enough to be heard.
Verdict judge_qwen3_segment(const Attempt& attempt);
