// One text in a cloned voice: what the Chatterbox engine does in one attempt.
#pragma once

#include <stop_token>
#include <string_view>

#include "voices/chatterbox/codec.h"
#include "voices/chatterbox/sessions.h"
#include "voices/engine.h"

// `language` is a code without a region.
Result<Speech> chatterbox_generate(const ChatterboxSessions& sessions, const EncodedReference& reference,
                                   std::string_view language, const SpeechTask& task, std::stop_token stop);

// Whether an attempt is good enough to be heard.
Verdict judge_chatterbox_segment(const Attempt& attempt);
