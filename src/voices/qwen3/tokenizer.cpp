#include "voices/qwen3/tokenizer.h"

#include <algorithm>
#include <array>
#include <memory>
#include <stdexcept>

#include <unicode/regex.h>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/normal_form.h"
#include "base/numbers.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::text_tokenizer";

bool is_printable_byte(int byte)
{
    return (byte >= 0x21 && byte <= 0x7E) || (byte >= 0xA1 && byte <= 0xAC) || byte >= 0xAE;
}

// The vocabulary is written in characters that stand for one byte each: the byte's own where it can be seen,
// else one from U+0100 on.
std::array<std::string, 256> make_byte_characters()
{
    std::array<std::string, 256> characters;
    char32_t next = 0x100;
    for (int byte = 0; byte < 256; byte++)
        characters[byte] =
            to_utf8(std::u32string(1, is_printable_byte(byte) ? static_cast<char32_t>(byte) : next++));
    return characters;
}

// Words as the model learned them: pairs are joined only within one. Each letter run keeps the one sign or
// blank before it, each run of signs the blank before it and the line ends behind it.
const icu::RegexPattern& word_pattern()
{
    static const std::unique_ptr<icu::RegexPattern> pattern = [] {
        UParseError place;
        UErrorCode error = U_ZERO_ERROR;
        std::unique_ptr<icu::RegexPattern> compiled(icu::RegexPattern::compile(
            uR"('(?i:s|t|re|ve|m|ll|d))"
            uR"(|[^\r\n\p{L}\p{N}]?\p{L}+)"
            uR"(|\p{N})"
            uR"(| ?[^\p{White_Space}\p{L}\p{N}]+[\r\n]*)"
            uR"(|\p{White_Space}*[\r\n]+)"
            uR"(|\p{White_Space}+(?!\P{White_Space}))" // the last blank belongs to what follows
            uR"(|\p{White_Space}+)",
            0, place, error));
        if (U_FAILURE(error))
            throw std::logic_error(u_errorName(error));
        return compiled;
    }();
    return *pattern;
}

std::vector<std::string> split_words(std::string_view text)
{
    UErrorCode error = U_ZERO_ERROR;
    const auto characters = icu::UnicodeString::fromUTF8(text);
    const std::unique_ptr<icu::RegexMatcher> matcher(word_pattern().matcher(characters, error));
    std::vector<std::string> words;
    while (U_SUCCESS(error) && matcher->find(error))
        matcher->group(error).toUTF8String(words.emplace_back());
    return words;
}

Result<std::string> read_part(const fs::path& file)
{
    Result<std::string> text = read_file(file);
    if (!text)
        return failure("Failed to read {}: {}", file.filename().string(), text.error());
    return text;
}

Result<Json> read_json_part(const fs::path& file)
{
    Result<Json> json = parse_json(TRY(read_part(file)));
    if (!json)
        return failure("Failed to parse {}: {}", file.filename().string(), json.error());
    return json;
}

Result<std::unordered_map<std::string, std::uint32_t>> read_vocabulary(const Json& json)
{
    if (!json.is_object())
        return failure("expected a table, not {}", describe_json(json));
    std::unordered_map<std::string, std::uint32_t> vocabulary;
    for (const auto& [token, id] : json.items())
        vocabulary[token] = TRY(read_json_as<std::uint32_t>(id));
    return vocabulary;
}

// One rule a line. What a rule joins and what it makes are tokens, or the file belongs to another vocabulary.
Result<PairRanks> read_merges(std::string_view text,
                              const std::unordered_map<std::string, std::uint32_t>& vocabulary)
{
    PairRanks merges;
    std::size_t rank = 0;
    if (text.starts_with("#version"))
        text.remove_prefix(std::min(text.find('\n'), text.size()));
    for (std::string_view line : split_lines(text)) {
        if (line.empty())
            continue;
        const std::size_t gap = std::min(line.find(' '), line.size() - 1);
        const std::string left(line.substr(0, gap)), right(line.substr(gap + 1));
        if (!vocabulary.contains(left) || !vocabulary.contains(right) || !vocabulary.contains(left + right))
            return failure("the vocabulary lacks what \"{}\" joins", first_characters(line, 50));
        merges.insert_or_assign(std::string(line), rank++);
    }
    if (merges.empty())
        return failure("it has no rules");
    return merges;
}

void add_special_tokens(const Json& config, std::unordered_map<std::string, std::uint32_t>& tokens)
{
    const Json added = member_or(config, "added_tokens_decoder", Json::object());
    if (!added.is_object())
        return;
    for (const auto& [key, value] : added.items()) {
        const std::string content = member_or(value, "content", "");
        const std::optional<std::uint32_t> id = parse_number<std::uint32_t>(key);
        if (id && !content.empty())
            tokens[content] = *id;
    }
}

struct Place {
    std::size_t begin, length;
};

// The first special token in the text; of two at one place the longer.
Place find_special_token(const Qwen3Tokenizer& tokenizer, std::string_view text)
{
    Place first{text.size(), 0};
    for (const auto& [token, id] : tokenizer.special_tokens) {
        const std::size_t begin = text.find(token);
        if (begin < first.begin || (begin == first.begin && token.size() > first.length))
            first = {begin, token.size()};
    }
    return first;
}

class Encoder
{
public:
    explicit Encoder(const Qwen3Tokenizer& tokenizer) : m_tokenizer(tokenizer) {}

    std::vector<std::int64_t> encode(std::string_view text) &&
    {
        while (!text.empty()) {
            const auto [begin, length] = find_special_token(m_tokenizer, text);
            for (const std::string& word : split_words(to_nfc(text.substr(0, begin))))
                add_word(word);
            if (length > 0)
                m_ids.push_back(m_tokenizer.special_tokens.at(std::string(text.substr(begin, length))));
            text.remove_prefix(begin + length);
        }
        return std::move(m_ids);
    }

private:
    void add_word(std::string_view word)
    {
        static const std::array<std::string, 256> BYTE_CHARACTERS = make_byte_characters();
        std::vector<std::string> symbols;
        for (char byte : word)
            symbols.push_back(BYTE_CHARACTERS[static_cast<unsigned char>(byte)]);
        merge_pairs(m_tokenizer.merges, symbols);
        for (const std::string& symbol : symbols)
            if (auto token = m_tokenizer.vocabulary.find(symbol); token != m_tokenizer.vocabulary.end())
                m_ids.push_back(token->second);
    }

    const Qwen3Tokenizer& m_tokenizer;
    std::vector<std::int64_t> m_ids;
};

}

Result<Qwen3Tokenizer> load_qwen3_tokenizer(const TokenizerFiles& files)
{
    log_info(LOG, "[TtsShared] Loading BPE tokenizer from {} + {} + {}", files.vocab.string(),
             files.merges.string(), files.config.string());
    Qwen3Tokenizer tokenizer;
    Result<std::unordered_map<std::string, std::uint32_t>> vocabulary =
        read_vocabulary(TRY(read_json_part(files.vocab)));
    if (!vocabulary)
        return failure("Failed to parse vocab.json: {}", vocabulary.error());
    tokenizer.vocabulary = *std::move(vocabulary);
    auto merges = read_merges(TRY(read_part(files.merges)), tokenizer.vocabulary);
    if (!merges)
        return failure("Failed to parse merges.txt: {}", merges.error());
    tokenizer.merges = *std::move(merges);
    for (const auto& [token, id] : tokenizer.vocabulary)
        if (token.starts_with("<|") && token.ends_with("|>"))
            tokenizer.special_tokens[token] = id;
    add_special_tokens(TRY(read_json_part(files.config)), tokenizer.special_tokens);
    log_info(LOG,
             "[TtsShared] BPE vocab: {} tokens, {} merge rules, {} special tokens (from "
             "added_tokens_decoder)",
             tokenizer.vocabulary.size(), tokenizer.merges.size(), tokenizer.special_tokens.size());
    return tokenizer;
}

std::vector<std::int64_t> encode(const Qwen3Tokenizer& tokenizer, std::string_view text)
{
    std::vector<std::int64_t> ids = Encoder(tokenizer).encode(text);
    log_info(LOG, "[TtsShared] encode: {} bytes, produced {} IDs: [{}]", text.size(), ids.size(),
             fmt::join(ids, ", "));
    return ids;
}
