// Text as the numbers that the MOSS speech model reads.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace sentencepiece {
class SentencePieceProcessor;
}

struct NativeTokenizer {
    std::shared_ptr<const sentencepiece::SentencePieceProcessor> model; // any thread may ask it
};

Result<NativeTokenizer> load_native_tokenizer(const std::filesystem::path& file);

// No begin or end token is added; an empty text gives none at all.
Result<std::vector<std::uint32_t>> sentencepiece_encode(const NativeTokenizer& tokenizer,
                                                        std::string_view text);
