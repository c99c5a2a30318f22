/*
 * Turns a text into the ids that the model reads. The embedded document is parsed once into a
 * vocabulary, ranked merges and added tokens. Encoding then cuts the text twice: first at any
 * added token, then, once blanks are spelled "[SPACE]", at the normalized ones. What is left
 * between them is split into words, merged pair by pair and looked up in the vocabulary. The order
 * of the added tokens, set while parsing, decides which of them wins at a place.
 */
#include "voices/chatterbox/tokenizer.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "voices/chatterbox/tokenizer_document.h"

namespace {

// Fixed ids that frame each text: the first two go before it, `STOP` goes behind it.
constexpr std::int64_t EXAGGERATION = 6563, START = 255, STOP = 0;
constexpr std::uint32_t UNKNOWN = 1;

Result<ChatterboxTokenizer> parse_tokenizer(std::string_view text)
{
    const Json document = TRY(parse_json(text));
    const Json model = TRY(required_member<Json>(document, "model"));
    ChatterboxTokenizer tokenizer;
    const Json vocab = TRY(required_member<Json>(model, "vocab"));
    for (const auto& [token, id] : vocab.items())
        tokenizer.vocab.emplace(token, TRY(read_json_as<std::uint32_t>(id)));
    // The rank is the size of the map before the pair goes in: the first pair of the list gets 0,
    // the next 1. The order of the list must therefore be kept.
    for (std::string& pair : TRY(required_member<std::vector<std::string>>(model, "merges")))
        tokenizer.merges.insert_or_assign(std::move(pair), tokenizer.merges.size());
    for (const Json& token : TRY(required_member<std::vector<Json>>(document, "added_tokens"))) {
        std::string content = TRY(required_member<std::string>(token, "content"));
        const auto id = TRY(required_member<std::uint32_t>(token, "id"));
        tokenizer.added_tokens.push_back({std::move(content), id, member_or(token, "normalized", false)});
    }
    // The search takes the first token that fits, so "abc" must stand before "ab" or it would
    // never be found. Equal lengths go by id. The size is made signed first, since the negative of
    // an unsigned number would wrap round.
    std::ranges::sort(tokenizer.added_tokens, {}, [](const AddedToken& token) {
        return std::tuple(-static_cast<std::ptrdiff_t>(token.content.size()), token.id);
    });
    log_info("lumastra_lib::services::tts_chatterbox::tokenizer",
             "[TtsChatterbox] Tokenizer loaded: vocab {} tokens, {} merge rules, {} added tokens",
             tokenizer.vocab.size(), tokenizer.merges.size(), tokenizer.added_tokens.size());
    return tokenizer;
}

enum class CharacterClass { Blank, Word, Other };

CharacterClass class_of(char32_t character)
{
    if (is_white_space(character))
        return CharacterClass::Blank;
    return is_alphanumeric(character) || character == '_' ? CharacterClass::Word : CharacterClass::Other;
}

// Words, and marks between them; each character is a piece of its own.
std::vector<std::vector<std::string>> split_words(std::string_view text)
{
    std::vector<std::vector<std::string>> words;
    // Starting as if after a blank makes the first visible character open a word, so
    // `words.back()` has something to return. "ab, c" gives {a, b}, {,} and {c}; the blanks
    // themselves are dropped.
    CharacterClass last = CharacterClass::Blank;
    for (char32_t character : to_code_points(text)) {
        const CharacterClass own = class_of(character);
        if (own != last && own != CharacterClass::Blank)
            words.emplace_back();
        if (own != CharacterClass::Blank)
            words.back().push_back(to_utf8({&character, 1}));
        last = own;
    }
    return words;
}

void append_plain_text(const ChatterboxTokenizer& tokenizer, std::string_view text,
                       std::vector<std::int64_t>& ids)
{
    // Each word is merged on its own, so no symbol reaches across a blank or from letters into
    // marks. The symbols are changed in place, and each one that is left gives one id, known or
    // not.
    for (std::vector<std::string>& symbols : split_words(text)) {
        merge_pairs(tokenizer.merges, symbols);
        for (const std::string& symbol : symbols) {
            auto found = tokenizer.vocab.find(symbol);
            ids.push_back(found == tokenizer.vocab.end() ? UNKNOWN : found->second);
        }
    }
}

}

const ChatterboxTokenizer& load_chatterbox_tokenizer()
{
    // A local static is set up once, even when several threads call at the same time. If parsing
    // throws, it stays unset and the next call tries again.
    static const ChatterboxTokenizer tokenizer = [] {
        Result<ChatterboxTokenizer> parsed = parse_tokenizer(chatterbox_tokenizer_document());
        if (!parsed)
            throw std::logic_error("embedded Chatterbox tokenizer.json must parse: " + parsed.error());
        return *std::move(parsed);
    }();
    return tokenizer;
}

// Walks through the text and cuts it at each added token that fits, keeping the order of the text.
// The pieces are views into `text`, so the caller must keep that string alive while it uses them.
// Two tokens side by side leave no empty piece between them.
std::vector<TextPiece> split_on_added_tokens(const std::vector<AddedToken>& added_tokens,
                                             std::string_view text, bool normalized_only)
{
    std::vector<TextPiece> pieces;
    std::size_t begin = 0, at = 0;
    auto end_text = [&] {
        if (at > begin)
            pieces.push_back({text.substr(begin, at - begin), {}});
    };
    while (at < text.size()) {
        auto token = std::ranges::find_if(added_tokens, [&](const AddedToken& candidate) {
            return (candidate.normalized || !normalized_only) &&
                   text.substr(at).starts_with(candidate.content);
        });
        if (token == added_tokens.end()) {
            // Moves by one byte, not one character. In valid UTF-8 a token cannot match from the
            // middle of a character, because its first byte is no continuation byte.
            at++;
            continue;
        }
        end_text();
        pieces.push_back({{}, token->id});
        // Both marks move past the token, so the next plain piece begins right behind it.
        begin = at += token->content.size();
    }
    end_text();
    return pieces;
}

std::vector<std::int64_t> encode_chatterbox_text(const ChatterboxTokenizer& tokenizer,
                                                 std::string_view language, std::string_view text)
{
    // The tag is put before the text as ordinary characters: "EN" and "hi you" become "[en]hi
    // you". The added tokens then have the first chance to read "[en]" as one id.
    const std::string tagged = "[" + to_lower(language) + "]" + std::string(text);
    std::vector<std::int64_t> ids = {EXAGGERATION, START};
    for (const TextPiece& piece : split_on_added_tokens(tokenizer.added_tokens, tagged, false)) {
        if (piece.id) {
            ids.push_back(*piece.id);
            continue;
        }
        // "hi you" becomes "hi[SPACE]you". Other blanks, such as a line break, are left alone here
        // and later just part words. The string has a name because the pieces of the second cut
        // point into it.
        const std::string spaced = replace_all(std::string(piece.text), " ", "[SPACE]");
        for (const TextPiece& part : split_on_added_tokens(tokenizer.added_tokens, spaced, true))
            if (part.id)
                ids.push_back(*part.id);
            else
                append_plain_text(tokenizer, part.text, ids);
    }
    ids.insert(ids.end(), {STOP, START_SPEECH, START_SPEECH});
    return ids;
}
