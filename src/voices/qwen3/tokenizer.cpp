#include "voices/qwen3/tokenizer.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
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

bool is_punctuation(char byte)
{
    return std::string_view("!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~").contains(byte);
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

std::unordered_map<std::string, std::size_t> read_merges(std::string_view text)
{
    std::unordered_map<std::string, std::size_t> merges;
    std::size_t rank = 0;
    bool is_header = true;
    for (std::string_view whole_line : split_lines(text)) {
        const std::string_view line = trim(whole_line);
        if (std::exchange(is_header, false) || line.starts_with('#'))
            continue;
        const std::size_t gap = std::min(line.find_first_of(" \t"), line.size());
        const std::string_view right = trim(line.substr(gap));
        if (!right.empty() && right.find_first_of(" \t") == right.npos)
            merges[fmt::format("{} {}", line.substr(0, gap), right)] = rank++;
    }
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
            if (begin > 0)
                add_text(text.substr(0, begin));
            if (length > 0)
                m_ids.push_back(m_tokenizer.special_tokens.at(std::string(text.substr(begin, length))));
            text.remove_prefix(begin + length);
        }
        return std::move(m_ids);
    }

private:
    void add_text(std::string_view text)
    {
        if (add_token(std::string(text)))
            return;
        std::string_view::iterator begin = text.begin();
        while (begin != text.end()) {
            const auto end =
                is_punctuation(*begin) ? begin + 1 : std::find_if(begin, text.end(), is_punctuation);
            add_word({begin, end});
            begin = end;
        }
    }

    void add_word(std::string_view word)
    {
        static const std::array<std::string, 256> BYTE_CHARACTERS = make_byte_characters();
        std::vector<std::string> symbols;
        for (char byte : word)
            symbols.push_back(BYTE_CHARACTERS[static_cast<unsigned char>(byte)]);
        while (merge_best_pair(symbols)) {
        }
        for (const std::string& symbol : symbols)
            add_token(symbol);
    }

    bool merge_best_pair(std::vector<std::string>& symbols) const
    {
        constexpr std::size_t NO_RULE = std::numeric_limits<std::size_t>::max();
        std::size_t best = 0, best_rank = NO_RULE;
        for (std::size_t index = 0; index + 1 < symbols.size(); index++) {
            auto rule = m_tokenizer.merges.find(symbols[index] + ' ' + symbols[index + 1]);
            if (rule != m_tokenizer.merges.end() && rule->second < best_rank) {
                best = index;
                best_rank = rule->second;
            }
        }
        if (best_rank == NO_RULE)
            return false;
        symbols[best] += symbols[best + 1];
        symbols.erase(symbols.begin() + static_cast<std::ptrdiff_t>(best) + 1);
        return true;
    }

    bool add_token(const std::string& token)
    {
        auto found = m_tokenizer.vocabulary.find(token);
        if (found == m_tokenizer.vocabulary.end())
            return false;
        m_ids.push_back(found->second);
        return true;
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
    tokenizer.merges = read_merges(TRY(read_part(files.merges)));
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
