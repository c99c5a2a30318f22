/*
 * Replaces written expressions in a text with spoken words, trying a table of patterns at each
 * position from left to right. A Grammar expands and compiles its patterns once; speak() then
 * hands a match to its rule's function as a Written and copies what no rule fits. A Written reads
 * its groups from the matcher itself, so it holds good only until that matcher moves on.
 * NumberWords stands apart and spells digits through ICU's rules.
 */
#include "voices/expressions.h"

#include <stdexcept>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace {

// Neither the beginning nor the end of an expression may lie inside a word, an address, a date, a version.
constexpr std::string_view BEGIN =
    R"((?<![\p{Latin}\p{N}_@#$€£₹¥￥%％&+*/=\\°~^'’–−-])(?<![\p{Latin}\p{N}][,:：])(?<!(?<!\.)\.))";
// A dot or comma stops a match only when a letter or figure follows: a rule for "3" is refused in
// "3.5" but fits in "3." at the end of a sentence. A possessive "'s" may follow, and " 1/2" keeps
// "2" from being taken out of "2 1/2".
constexpr std::string_view END =
    R"((?![\p{Latin}\p{N}_@#$€£₹¥￥%％&+*/=\\°℃℉~^"″′]|[.,:：–−-][\p{Latin}\p{N}]|['’](?!s\b)| \d+/\d))";

void check(UErrorCode error)
{
    if (U_FAILURE(error))
        throw std::runtime_error(u_errorName(error));
}

std::string utf8(const icu::UnicodeString& text)
{
    std::string bytes;
    text.toUTF8String(bytes);
    return bytes;
}

// "３" is a figure, too.
icu::UnicodeString with_ascii_figures(std::string_view text)
{
    auto characters = icu::UnicodeString::fromUTF8(text);
    for (int i = 0; i < characters.length(); ++i)
        if (characters[i] >= u'０' && characters[i] <= u'９')
            characters.setCharAt(i, static_cast<char16_t>(characters[i] - u'０' + u'0'));
    return characters;
}

}

std::string Written::whole() const
{
    UErrorCode error = U_ZERO_ERROR;
    return utf8(m_match.group(error));
}

std::string Written::operator[](const char* group) const
{
    UErrorCode error = U_ZERO_ERROR;
    // A name that this pattern lacks sets the error and yields an empty string instead of an
    // exception, so one function can serve patterns with different groups.
    const int number = m_match.pattern().groupNumberFromName(group, -1, error);
    return U_FAILURE(error) ? "" : utf8(m_match.group(number, error));
}

Grammar::Grammar(std::span<const Definition> definitions, std::span<const Expression> expressions)
{
    for (const Expression& expression : expressions) {
        std::string pattern(expression.pattern);
        // Goes through the definitions once, in order: a name brought in by a pattern is replaced
        // only if its own definition comes later. The added group keeps alternatives together:
        // "{N}%" with "a|b" becomes "(?:a|b)%", not "a|b%".
        for (const Definition& definition : definitions)
            pattern = replace_all(std::move(pattern), definition.name, "(?:" + definition.pattern + ")");
        UErrorCode error = U_ZERO_ERROR;
        UParseError place;
        m_rules.emplace_back(std::unique_ptr<icu::RegexPattern>(icu::RegexPattern::compile(
                                 icu::UnicodeString::fromUTF8(fmt::format("{}(?:{}){}", BEGIN, pattern, END)),
                                 0, place, error)),
                             expression.spoken);
        check(error);
    }
}

std::string Grammar::speak(std::string_view text) const
{
    const icu::UnicodeString written = with_ascii_figures(text);
    UErrorCode error = U_ZERO_ERROR;
    // A matcher refers to `written` without copying it, so that string must stay unchanged and
    // outlive them all.
    std::vector<std::unique_ptr<icu::RegexMatcher>> matchers;
    for (const Rule& rule : m_rules)
        matchers.emplace_back(rule.pattern->matcher(written, error));
    check(error);

    icu::UnicodeString spoken;
    for (int at = 0; at < written.length();) {
        std::size_t rule = 0;
        // The order of the table decides, not the length of a match. BEGIN can still look back at
        // what stands before `at`. After an ICU error the remaining calls fail too, and the check
        // below throws.
        while (rule < m_rules.size() && !matchers[rule]->lookingAt(at, error))
            ++rule;
        check(error);
        if (rule == m_rules.size()) {
            spoken += written[at++];
            continue;
        }
        const Written found(*matchers[rule]);
        spoken +=
            icu::UnicodeString::fromUTF8(m_rules[rule].spoken ? m_rules[rule].spoken(found) : found.whole());
        // A pattern has to take at least one character: after an empty match `at` would stay put
        // and the loop would not end.
        at = matchers[rule]->end(error);
        check(error);
    }
    return utf8(spoken);
}

NumberWords::NumberWords(const char* language, const char* usual_kind) : m_usual_kind(usual_kind)
{
    UErrorCode error = U_ZERO_ERROR;
    m_format =
        std::make_unique<icu::RuleBasedNumberFormat>(icu::URBNF_SPELLOUT, icu::Locale(language), error);
    check(error);
}

std::string NumberWords::spell(std::string_view digits, const char* kind) const
{
    std::string number(digits);
    // "1,200" becomes 1200. Signs and decimal points vanish as well, so only whole numbers belong
    // here; value() throws when nothing could be parsed.
    std::erase_if(number, [](char c) { return c < '0' || c > '9'; });
    icu::UnicodeString words;
    icu::FieldPosition ignored;
    UErrorCode error = U_ZERO_ERROR;
    m_format->format(parse_number<std::int64_t>(number).value(), icu::UnicodeString(kind), words, ignored,
                     error);
    check(error);
    return utf8(words);
}

std::string NumberWords::each(std::string_view digits, std::string_view between) const
{
    std::string text;
    // Goes byte by byte, so it needs bare ASCII figures: "205" is spelled as 2, 0 and 5.
    for (std::size_t i = 0; i < digits.size(); ++i)
        (text += i == 0 ? "" : between) += (*this)(digits.substr(i, 1));
    return text;
}
