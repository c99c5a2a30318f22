// From the state of the large Qwen3 model to the codes of one frame.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <stop_token>
#include <vector>

#include "voices/qwen3/frame.h"
#include "voices/qwen3/sessions.h"
#include "voices/sampling.h"

// Draws among the 50 likeliest codes; takes one number from the generator.
std::size_t sample_code(std::span<const double> logits, SeededRng& rng);

// The large model chooses the first code of a frame, this one the others.
Result<CodeFrame> predict_codes(const Qwen3Sessions& sessions, std::int64_t first_code,
                                const std::vector<float>& talker_hidden, SeededRng& rng,
                                std::stop_token stop);
