#include "voices/sampling.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>
#include <vector>

namespace {

constexpr float NEVER = -std::numeric_limits<float>::infinity();

using Block = std::array<std::uint32_t, 16>;

void quarter_round(Block& x, int a, int b, int c, int d)
{
    x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 16);
    x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 12);
    x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 8);
    x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 7);
}

Block chacha12_block(const std::array<std::uint32_t, 8>& key, std::uint64_t number)
{
    Block start = {0x61707865, 0x3320646e, 0x79622d32, 0x6b206574}; // "expand 32-byte k"
    std::ranges::copy(key, start.begin() + 4);
    start[12] = static_cast<std::uint32_t>(number);
    start[13] = static_cast<std::uint32_t>(number >> 32);
    Block x = start;
    for (int double_round = 0; double_round < 6; ++double_round) {
        for (int i = 0; i < 4; ++i)
            quarter_round(x, i, 4 + i, 8 + i, 12 + i);
        for (int i = 0; i < 4; ++i)
            quarter_round(x, i, 4 + (i + 1) % 4, 8 + (i + 2) % 4, 12 + (i + 3) % 4);
    }
    for (std::size_t i = 0; i < x.size(); ++i)
        x[i] += start[i];
    return x;
}

std::uint32_t next_word(SeededRng& rng)
{
    if (rng.next == rng.words.size()) {
        for (std::size_t at = 0; at < rng.words.size(); at += Block{}.size())
            std::ranges::copy(chacha12_block(rng.key, rng.block++), rng.words.begin() + at);
        rng.next = 0;
    }
    return rng.words[rng.next++];
}

// All comparisons below are written so that NaN never wins.
std::size_t highest(std::span<const float> logits)
{
    std::size_t best = 0;
    float value = NEVER;
    for (std::size_t i = 0; i < logits.size(); ++i)
        if (logits[i] > value)
            value = logits[best = i];
    return best;
}

std::vector<double> softmax(std::span<const float> logits)
{
    float largest = NEVER;
    for (float logit : logits)
        largest = logit > largest ? logit : largest;
    std::vector<double> chances(logits.size());
    double sum = 0;
    for (std::size_t i = 0; i < logits.size(); ++i)
        sum += chances[i] = std::exp(static_cast<double>(logits[i] - largest));
    if (sum > 0)
        for (double& chance : chances)
            chance /= sum;
    return chances;
}

void keep_top_k(std::vector<float>& logits, std::size_t count)
{
    if (count == 0 || count >= logits.size())
        return;
    std::vector<float> sorted = logits;
    std::ranges::nth_element(sorted, sorted.begin() + (count - 1), std::greater{});
    for (float& logit : logits)
        if (logit < sorted[count - 1])
            logit = NEVER;
}

void keep_top_p(std::vector<float>& logits, float top_p)
{
    if (!(top_p > 0 && top_p < 1))
        return;
    std::vector<std::size_t> order(logits.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater{}, [&](std::size_t i) { return logits[i]; });
    std::vector<float> sorted;
    for (std::size_t i : order)
        sorted.push_back(logits[i]);
    std::vector<double> chances = softmax(sorted);
    double sum = 0;
    std::size_t kept = 0;
    while (kept < order.size() && !(sum > static_cast<double>(top_p)))
        sum += chances[kept++];
    for (std::size_t i = kept; i < order.size(); ++i)
        logits[order[i]] = NEVER;
}

void keep_min_p(std::vector<float>& logits, float min_p)
{
    if (!(min_p > 0 && min_p < 1))
        return;
    std::vector<double> chances = softmax(logits);
    double largest = 0;
    for (double chance : chances)
        largest = chance > largest ? chance : largest;
    for (std::size_t i = 0; i < logits.size(); ++i)
        if (chances[i] < static_cast<double>(min_p) * largest)
            logits[i] = NEVER;
}

}

SeededRng seeded_rng(std::uint64_t seed)
{
    SeededRng rng;
    for (std::uint32_t& word : rng.key) { // PCG32 makes a key of the seed
        seed = seed * 6364136223846793005u + 11634580027462260723u;
        word =
            std::rotr(static_cast<std::uint32_t>((seed >> 45) ^ (seed >> 27)), static_cast<int>(seed >> 59));
    }
    return rng;
}

double rng_next_f64(SeededRng& rng)
{
    std::uint64_t low = next_word(rng);
    std::uint64_t value = std::uint64_t{next_word(rng)} << 32 | low;
    return static_cast<double>(value >> 11) * 0x1p-53;
}

void apply_repetition_penalty(std::span<float> logits, std::span<const std::int32_t> earlier, float penalty)
{
    if (penalty == 1)
        return;
    for (std::int32_t token : std::set(earlier.begin(), earlier.end()))
        if (token >= 0 && static_cast<std::size_t>(token) < logits.size())
            logits[token] = logits[token] < 0 ? logits[token] * penalty : logits[token] / penalty;
}

Result<std::size_t> sample_token(std::span<const float> logits, const Sampling& sampling, SeededRng& rng)
{
    if (!sampling.do_sample)
        return highest(logits);
    if (!(sampling.temperature > 0))
        return failure("temperature must be positive when do_sample=true");
    std::vector<float> left(logits.begin(), logits.end());
    for (float& logit : left)
        logit /= sampling.temperature;
    keep_top_k(left, sampling.top_k);
    keep_top_p(left, sampling.top_p);
    keep_min_p(left, sampling.min_p);
    double rest = rng_next_f64(rng);
    std::vector<double> chances = softmax(left);
    for (std::size_t i = 0; i < chances.size(); ++i)
        if ((rest -= chances[i]) <= 0)
            return i;
    return highest(left); // the chances' sum fell short of 1 by rounding
}
