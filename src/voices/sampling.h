// Choosing the next token of a speech model, the same way for the same seed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/result.h"

// ChaCha with 12 rounds. Belongs to one generation.
struct SeededRng {
    std::array<std::uint32_t, 8> key{};
    std::array<std::uint32_t, 64> words{}; // four blocks
    std::size_t next = 64;                 // in `words`
    std::uint64_t block = 0;
};
SeededRng seeded_rng(std::uint64_t seed);
double rng_next_f64(SeededRng& rng); // from 0 to below 1

// Makes the tokens that came before less likely. 1 changes nothing.
void apply_repetition_penalty(std::span<float> logits, std::span<const std::int32_t> earlier, float penalty);

struct Sampling {
    bool do_sample = true; // false: the highest score, and the generator stays as it is
    float temperature = 1; // above 0
    std::size_t top_k = 0; // 0: off
    float top_p = 1;       // 1: off
    float min_p = 0;       // 0: off
};
// The index chosen. Fails only for a temperature that is not above 0.
Result<std::size_t> sample_token(std::span<const float> logits, const Sampling& sampling, SeededRng& rng);
