#include "voices/text_normalizer.h"

#include <algorithm>
#include <regex>
#include <span>
#include <stdexcept>

#include <unicode/rbnf.h>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "voices/routing.h"
#include "voices/spoken_text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::wetext_normalizer";

// Whole numbers in words, by the rules that ICU has for a language.
class NumberWords
{
public:
    explicit NumberWords(const char* language) : m_format(icu::URBNF_SPELLOUT, icu::Locale(language), m_error)
    {
        if (U_FAILURE(m_error))
            throw std::runtime_error(u_errorName(m_error));
    }

    std::string operator()(const std::string& digits, const char* kind = "%spellout-cardinal") const
    {
        icu::UnicodeString words;
        icu::FieldPosition ignored;
        UErrorCode error = U_ZERO_ERROR;
        m_format.format(parse_number<std::int32_t>(digits).value_or(0), icu::UnicodeString(kind), words,
                        ignored, error);
        std::string text;
        words.toUTF8String(text);
        return text;
    }

    // One after the other, as in a telephone number.
    std::string each(std::string_view digits, std::string_view between) const
    {
        std::string text;
        for (char digit : digits) {
            if (!text.empty())
                text += between;
            text += (*this)(std::string(1, digit));
        }
        return text;
    }

private:
    UErrorCode m_error = U_ZERO_ERROR;
    icu::RuleBasedNumberFormat m_format;
};

struct Rule {
    std::regex written;
    std::string (*spoken)(const std::smatch& match);
};

std::string rewrite(std::string text, std::span<const Rule> rules)
{
    for (const Rule& rule : rules) {
        std::string spoken;
        auto rest = text.cbegin();
        for (std::sregex_iterator match(text.begin(), text.end(), rule.written), end; match != end; ++match) {
            spoken.append(rest, (*match)[0].first);
            spoken += rule.spoken(*match);
            rest = (*match)[0].second;
        }
        spoken.append(rest, text.cend());
        text = std::move(spoken);
    }
    return text;
}

std::string without_commas(const std::string& number)
{
    return replace_all(number, ",", "");
}

// Too long to be counted, or led by a zero: a number of a telephone, a room, an agent.
bool is_read_digit_by_digit(const std::string& digits)
{
    return digits.size() > 9 || (digits.size() > 1 && digits.front() == '0');
}

const NumberWords& english()
{
    static const NumberWords words("en");
    return words;
}

std::string english_number(const std::string& written)
{
    std::string number = without_commas(written);
    std::size_t point = number.find('.');
    std::string whole = number.substr(0, point);
    std::string text = is_read_digit_by_digit(whole) ? english().each(whole, " ") : english()(whole);
    if (point != number.npos)
        text += " point " + english().each(number.substr(point + 1), " ");
    return text;
}

std::string english_money(const std::smatch& match)
{
    struct Currency {
        std::string_view sign, one, many, cent, cents;
    };
    constexpr Currency CURRENCIES[] = {{"$", "dollar", "dollars", "cent", "cents"},
                                       {"€", "euro", "euros", "cent", "cents"},
                                       {"£", "pound", "pounds", "penny", "pence"}};
    const Currency& currency = *std::ranges::find(CURRENCIES, match[1].str(), &Currency::sign);
    std::string whole = without_commas(match[2]), cents = match[3], scale = match[4];
    if (!scale.empty()) // "$3.5 million"
        return fmt::format("{} {} {}", english_number(whole + (cents.empty() ? "" : "." + cents)), scale,
                           currency.many);
    std::string text =
        fmt::format("{} {}", english_number(whole), whole == "1" ? currency.one : currency.many);
    if (cents.size() == 2 && cents != "00")
        text += fmt::format(" and {} {}", english()(cents), cents == "01" ? currency.cent : currency.cents);
    return text;
}

std::string english_time(const std::smatch& match)
{
    std::string hour = english()(match[1]), minute = match[2];
    if (minute == "00")
        return hour + (match[3].matched ? "" : " o'clock") + match[3].str();
    return hour + (minute.front() == '0' ? " oh " : " ") + english()(minute) + match[3].str();
}

std::string in_english(const std::string& text)
{
    static const Rule RULES[] = {
        {std::regex(R"((\$|€|£)(\d[\d,]*)(?:\.(\d+))?(?: (million|billion|trillion))?\b)"), english_money},
        {std::regex(R"(\b([01]?\d|2[0-3]):([0-5]\d)\b(?!:)( ?[ap]\.?m\b)?)", std::regex::icase),
         english_time},
        {std::regex(R"(\b(\d[\d,]*(?:\.\d+)?) ?%)"),
         [](const std::smatch& match) { return english_number(match[1]) + " percent"; }},
        {std::regex(R"(\b(\d{1,9})(?:st|nd|rd|th)\b)"),
         [](const std::smatch& match) { return english()(match[1], "%spellout-ordinal"); }},
        {std::regex(R"(\b(1[1-9]\d\d|20\d\d)\b(?![.,]\d))"),
         [](const std::smatch& match) { return english()(match[1], "%spellout-numbering-year"); }},
        {std::regex(R"(\b\d+(?:,\d{3})*(?:\.\d+)?\b)"),
         [](const std::smatch& match) { return english_number(match[0]); }},
    };
    return rewrite(text, RULES);
}

const NumberWords& chinese()
{
    static const NumberWords words("zh");
    return words;
}

std::string chinese_number(const std::string& written)
{
    std::string number = without_commas(written);
    std::size_t point = number.find('.');
    std::string whole = number.substr(0, point);
    std::string text = is_read_digit_by_digit(whole) ? chinese().each(whole, "") : chinese()(whole);
    if (point != number.npos)
        text += "点" + chinese().each(number.substr(point + 1), "");
    return text;
}

std::string in_chinese(const std::string& text)
{
    static const Rule RULES[] = {
        {std::regex(R"((\d{4})(?= ?年))"),
         [](const std::smatch& match) { return chinese().each(match[1].str(), ""); }},
        {std::regex(R"((\d[\d,]*(?:\.\d+)?) ?(?:%|％))"),
         [](const std::smatch& match) { return "百分之" + chinese_number(match[1]); }},
        {std::regex(R"((\$|€|£|¥|￥)(\d[\d,]*(?:\.\d+)?))"),
         [](const std::smatch& match) {
             std::string sign = match[1];
             return chinese_number(match[2]) + (sign == "$"   ? "美元"
                                                : sign == "€" ? "欧元"
                                                : sign == "£" ? "英镑"
                                                              : "元");
         }},
        {std::regex(R"(\b([01]?\d|2[0-3]):([0-5]\d)\b(?!:))"),
         [](const std::smatch& match) {
             std::string minute = match[2];
             if (minute == "00")
                 return chinese_number(match[1]) + "点";
             return chinese_number(match[1]) + "点" + (minute.front() == '0' ? "零" : "") +
                    chinese()(minute) + "分";
         }},
        {std::regex(R"(\b2(?= ?(?:个|位|只|条|张|本|次|件|天|年|种|名|家|人)))"),
         [](const std::smatch&) { return std::string("两"); }},
        {std::regex(R"(\b\d+(?:,\d{3})*(?:\.\d+)?\b)"),
         [](const std::smatch& match) { return chinese_number(match[0]); }},
    };
    return rewrite(text, RULES);
}

}

std::string normalize_tts_text(std::string_view text, std::string_view language)
{
    constexpr std::size_t LONGEST = 4000; // std::regex needs stack for each character
    if (text.size() > LONGEST)
        return std::string(text);
    std::string base = base_language(language);
    try {
        if (base == "en" && !contains_cjk(text))
            return in_english(std::string(text));
        if (base == "zh" && contains_cjk(text))
            return in_chinese(std::string(text));
    } catch (const std::exception& error) {
        log_debug(LOG, "[Wetext] Normalization failed for text, returning original: {}", error.what());
    }
    return std::string(text);
}
