// Text as the numbers that the Qwen3 speech model reads: byte pairs, merged as often as its rules allow.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/result.h"
#include "voices/byte_pairs.h"

struct Qwen3Tokenizer {
    std::unordered_map<std::string, std::uint32_t> vocabulary;
    PairRanks merges;
    std::unordered_map<std::string, std::uint32_t> special_tokens; // "<|im_start|>"
};

struct TokenizerFiles {
    std::filesystem::path vocab, merges, config;
};
Result<Qwen3Tokenizer> load_qwen3_tokenizer(const TokenizerFiles& files);

// What the vocabulary lacks is left out.
std::vector<std::int64_t> encode(const Qwen3Tokenizer& tokenizer, std::string_view text);
