// Text as the numbers that the Chatterbox model reads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "voices/byte_pairs.h"

struct AddedToken { // found as a whole before anything else is
    std::string content;
    std::uint32_t id = 0;
    bool normalized = false; // found also in what blanks have become
};

struct ChatterboxTokenizer {
    std::map<std::string, std::uint32_t, std::less<>> vocab;
    PairRanks merges;
    std::vector<AddedToken> added_tokens; // the longest first
};

// Part of the program; read by the first call.
const ChatterboxTokenizer& load_chatterbox_tokenizer();

struct TextPiece {
    std::string_view text;
    std::optional<std::uint32_t> id; // of an added token; `text` is empty then
};
std::vector<TextPiece> split_on_added_tokens(const std::vector<AddedToken>& added_tokens,
                                             std::string_view text, bool normalized_only);

inline constexpr std::int64_t START_SPEECH = 6561, STOP_SPEECH = 6562;

// All that the model is told of one text: ..., [en], the text, ..., START_SPEECH, START_SPEECH. `language` is
// a code without a region. Characters that the model does not know count as one and the same unknown.
std::vector<std::int64_t> encode_chatterbox_text(const ChatterboxTokenizer& tokenizer,
                                                 std::string_view language, std::string_view text);
