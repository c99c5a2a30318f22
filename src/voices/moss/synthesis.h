// One text in a cloned voice: what the MOSS engine does in one attempt.
#pragma once

#include <cstdint>
#include <stop_token>
#include <string_view>

#include "voices/engine.h"
#include "voices/moss/codec.h"
#include "voices/moss/sessions.h"

// Without codes the model speaks in no voice that can be relied on.
Result<Speech> synthesize_segment(const NativeSessions& sessions, const PromptCodes& reference,
                                  const SpeechTask& task, std::stop_token stop);

// Whether an attempt is good enough to be heard.
Verdict judge_segment(const Attempt& attempt);
