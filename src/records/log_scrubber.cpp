#include "records/log_scrubber.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/text.h"

namespace {

constexpr std::string_view BLANKS = " \t\f\r\n";
constexpr std::string_view MASK = "[REDACTED]";
constexpr std::string_view TOKEN_MASK = "<redacted>";

// Found in any letter case and inside longer names too: "token" stands for "access_token" and its kin.
constexpr std::string_view SECRET_NAMES[] = {
    "token",      "password",   "passwd",      "secret",        "api_key", "apikey", "access_key",
    "secret_key", "session_id", "private_key", "authorization", "bearer",  "cookie"};
constexpr std::string_view FIRST_LETTERS = "tpsabc"; // of these names

// Lower case, and "_" for "-", as headers write it.
char plain(char character)
{
    if (character >= 'A' && character <= 'Z')
        return static_cast<char>(character + 32);
    return character == '-' ? '_' : character;
}

std::size_t skip_blanks(std::string_view text, std::size_t at)
{
    return std::min(text.find_first_not_of(BLANKS, at), text.size());
}

std::size_t word_end(std::string_view text, std::size_t at)
{
    return std::min(text.find_first_of(BLANKS, at), text.size());
}

// Looks for the next place of some kind, and remembers the last one: a thousand names before one long word
// ask for its end, and a log may be one line of many megabytes.
class NextPlace
{
public:
    template <class Search>
    std::size_t find(std::size_t from, Search search)
    {
        if (from < m_from || from > m_found) {
            m_found = search(from);
            m_from = from;
        }
        return m_found;
    }

private:
    std::size_t m_from = 1, m_found = 0; // nothing yet
};

// A quote with the backslashes before it: a JSON text within a JSON text has \".
constexpr std::size_t MOST_BACKSLASHES = 15; // four texts deep
struct Quote {
    char sign;
    std::size_t backslashes;
    std::size_t end; // behind the sign
};

std::optional<Quote> quote_at(std::string_view text, std::size_t at)
{
    std::size_t sign = text.find_first_not_of('\\', at);
    if (sign == std::string_view::npos || (text[sign] != '"' && text[sign] != '\'') ||
        sign - at > MOST_BACKSLASHES)
        return {};
    return Quote{text[sign], sign - at, sign + 1};
}

// Where the text in quotes ends; a line that breaks off within it ends it too.
std::size_t quoted_end(std::string_view line, const Quote& open)
{
    for (std::size_t at = line.find(open.sign, open.end); at != std::string_view::npos;
         at = line.find(open.sign, at + 1)) {
        std::size_t backslashes = 0;
        while (backslashes <= 2 * MOST_BACKSLASHES && at - backslashes > open.end &&
               line[at - backslashes - 1] == '\\')
            ++backslashes;
        // A text without backslashes of its own may end in an escaped one.
        if (backslashes == open.backslashes || (open.backslashes == 0 && backslashes % 2 == 0))
            return at - open.backslashes;
    }
    return line.size();
}

struct Secret {
    std::size_t begin, end;
    std::string_view mask = MASK;
};

bool begins_with(std::string_view text, std::string_view lower_case)
{
    return std::ranges::equal(lower_case, text.substr(0, lower_case.size()), {}, {}, plain);
}

// The secrets of one line.
class SecretSearch
{
public:
    explicit SecretSearch(std::string_view line) : m_line(line) {}

    // In the order of their beginnings. They may overlap: what ends one may stand within another.
    std::vector<Secret> find()
    {
        find_named();
        find_web_tokens();
        find_url_credentials();
        std::ranges::stable_sort(m_secrets, {}, [](const Secret& secret) {
            return std::pair(secret.begin, secret.mask == MASK); // a token keeps the mask of its own
        });
        return std::move(m_secrets);
    }

private:
    void find_named()
    {
        for (std::size_t at = 0; at < m_line.size(); ++at) {
            if (!FIRST_LETTERS.contains(plain(m_line[at])))
                continue;
            std::string_view rest = m_line.substr(at);
            if (begins_with(rest, "bearer ")) {
                std::size_t token = at + std::string_view("bearer ").size();
                m_secrets.push_back({token, end_of_word(token), TOKEN_MASK});
            }
            auto name =
                std::ranges::find_if(SECRET_NAMES, [&](auto each) { return begins_with(rest, each); });
            if (name == std::end(SECRET_NAMES))
                continue;
            std::optional<Secret> value = value_after(at + name->size(), *name);
            if (!value)
                continue;
            m_secrets.push_back(*value);
            // "Authorization: Basic abc": the first word only names the method.
            std::size_t next =
                m_after_value.find(value->end, [&](auto from) { return skip_blanks(m_line, from); });
            if (*name == "authorization" && next > value->end && next < m_line.size())
                m_secrets.push_back({next, end_of_word(next)});
        }
    }

    // The value that follows a name which ends at `at`: name=value, name: value, "name": "value".
    std::optional<Secret> value_after(std::size_t at, std::string_view name)
    {
        std::optional<Quote> name_quote = quote_at(m_line, at);
        std::size_t sign = skip_blanks(m_line, name_quote ? name_quote->end : at);
        if (sign == m_line.size() || (m_line[sign] != ':' && m_line[sign] != '='))
            return {};
        std::size_t begin = skip_blanks(m_line, sign + 1);
        std::optional<Quote> open = quote_at(m_line, begin);
        if (name == "cookie" && !(name_quote && open))
            return Secret{begin, m_line.size()}; // "a=1; b=2"
        if (open)
            return Secret{open->end, m_quoted[open->sign == '"'][open->backslashes].find(
                                         open->end, [&](auto) { return quoted_end(m_line, *open); })};
        if (!name_quote)
            return Secret{begin, end_of_word(begin)};
        std::size_t end = std::min(m_line.find_first_not_of("-+.0123456789eE", begin), m_line.size());
        return end > begin ? std::optional(Secret{begin, end}) : std::nullopt; // null, true and objects stay
    }

    // "eyJhbGciOi....eyJzdWIiOi....signature", whatever stands before it.
    void find_web_tokens()
    {
        constexpr std::string_view LETTERS =
            "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.";
        for (std::size_t at = m_line.find("eyJ"); at != m_line.npos; at = m_line.find("eyJ", at)) {
            std::size_t end = std::min(m_line.find_first_not_of(LETTERS, at), m_line.size());
            if (m_line.substr(at, end - at).contains(".eyJ"))
                m_secrets.push_back({at, end});
            at = end;
        }
    }

    // "https://user:password@host"
    void find_url_credentials()
    {
        constexpr std::string_view MARK = "://";
        for (std::size_t at = m_line.find(MARK); at != m_line.npos; at = m_line.find(MARK, at)) {
            at += MARK.size();
            std::size_t end = std::min(m_line.find_first_of("/?#\\\"'<> \t\f\r\n", at), m_line.size());
            std::size_t sign = m_line.substr(at, end - at).rfind('@');
            if (sign != m_line.npos)
                m_secrets.push_back({at, at + sign});
            at = end;
        }
    }

    std::size_t end_of_word(std::size_t at)
    {
        return m_word_end.find(at, [&](auto from) { return word_end(m_line, from); });
    }

    std::string_view m_line;
    std::vector<Secret> m_secrets;
    NextPlace m_word_end, m_after_value;
    NextPlace m_quoted[2][MOST_BACKSLASHES + 1]; // by the quote and the backslashes before it
};

}

std::string scrub_log_line(std::string_view line)
{
    std::string scrubbed;
    std::size_t done = 0;
    for (const Secret& secret : SecretSearch(line).find()) {
        if (secret.begin >= done)
            scrubbed.append(line.substr(done, secret.begin - done)).append(secret.mask);
        done = std::max(done, secret.end);
    }
    return scrubbed.append(line.substr(done));
}

std::string scrub_log(std::string_view log)
{
    std::string scrubbed;
    scrubbed.reserve(log.size());
    while (!log.empty()) {
        std::size_t end = std::min(log.find('\n'), log.size());
        std::string_view line = log.substr(0, end);
        std::string_view line_end = log.substr(end, 1);
        if (line.ends_with('\r')) {
            line.remove_suffix(1);
            scrubbed.append(scrub_log_line(line)).append("\r").append(line_end);
        } else {
            scrubbed.append(scrub_log_line(line)).append(line_end);
        }
        log.remove_prefix(std::min(end + 1, log.size()));
    }
    return scrubbed;
}

void scrub_record(Json& record)
{
    auto names_secret = [](const std::string& key) {
        std::string example = key + "=x";
        return scrub_log_line(example) != example;
    };
    if (record.is_string())
        record = scrub_log(record.get_ref<const std::string&>());
    if (record.is_array())
        std::ranges::for_each(record, scrub_record);
    if (!record.is_object())
        return;
    for (auto& [key, value] : record.items()) {
        if (value.is_string() && names_secret(key))
            value = MASK;
        else
            scrub_record(value);
    }
}
