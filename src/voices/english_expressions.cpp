#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "voices/expressions.h"

namespace {

struct Phrase {
    std::string_view written, spoken;
};
constexpr Phrase PHRASES[] = {
    {"24/7", "twenty-four seven"}, {"9/11", "nine eleven"},     {"50/50", "fifty-fifty"},
    {"20/20", "twenty-twenty"},    {"10/10", "ten out of ten"}, {"10-4", "ten-four"},
    {"7-11", "seven eleven"},      {"007", "double oh seven"},  {"911", "nine one one"}};
constexpr Phrase FRACTIONS[] = {{"1/2", "half"},        {"½", "half"},        {"1/3", "a third"},
                                {"⅓", "a third"},       {"1/4", "a quarter"}, {"¼", "a quarter"},
                                {"2/3", "two thirds"},  {"⅔", "two thirds"},  {"3/4", "three quarters"},
                                {"¾", "three quarters"}};
constexpr Phrase SCALES[] = {{"k", "thousand"}, {"K", "thousand"}, {"m", "million"}, {"M", "million"},
                             {"mn", "million"}, {"b", "billion"},  {"B", "billion"}, {"bn", "billion"}};
constexpr Phrase COUNTRIES[] = {{"US", "US "},          {"A", "Australian "}, {"AU", "Australian "},
                                {"C", "Canadian "},     {"CA", "Canadian "},  {"HK", "Hong Kong "},
                                {"NZ", "New Zealand "}, {"S", "Singapore "},  {"NT", "Taiwan "}};

struct Unit {
    std::string_view written, one, many;
};
struct Currency {
    std::string_view written, one, many, cent, cents;
};
constexpr Currency CURRENCIES[] = {{"$", "dollar", "dollars", "cent", "cents"},
                                   {"€", "euro", "euros", "cent", "cents"},
                                   {"£", "pound", "pounds", "penny", "pence"},
                                   {"₹", "rupee", "rupees", "paisa", "paise"}};
constexpr Unit UNITS[] = {{"%", "percent", "percent"},
                          {"°C", "degree Celsius", "degrees Celsius"},
                          {"℃", "degree Celsius", "degrees Celsius"},
                          {"°F", "degree Fahrenheit", "degrees Fahrenheit"},
                          {"℉", "degree Fahrenheit", "degrees Fahrenheit"},
                          {"°", "degree", "degrees"},
                          {"¢", "cent", "cents"},
                          {"km/h", "kilometer per hour", "kilometers per hour"},
                          {"kph", "kilometer per hour", "kilometers per hour"},
                          {"mph", "mile per hour", "miles per hour"},
                          {"km", "kilometer", "kilometers"},
                          {"m", "meter", "meters"},
                          {"cm", "centimeter", "centimeters"},
                          {"mm", "millimeter", "millimeters"},
                          {"ft", "foot", "feet"},
                          {"kg", "kilogram", "kilograms"},
                          {"mg", "milligram", "milligrams"},
                          {"lb", "pound", "pounds"},
                          {"lbs", "pound", "pounds"},
                          {"oz", "ounce", "ounces"},
                          {"ml", "milliliter", "milliliters"},
                          {"GB", "gigabyte", "gigabytes"},
                          {"MB", "megabyte", "megabytes"},
                          {"h", "hour", "hours"},
                          {"hr", "hour", "hours"},
                          {"hrs", "hour", "hours"},
                          {"min", "minute", "minutes"},
                          {"mins", "minute", "minutes"},
                          {"sec", "second", "seconds"},
                          {"secs", "second", "seconds"},
                          {"M", "million", "million"},
                          {"bn", "billion", "billion"},
                          {"x", "times", "times"}};

template <class Table>
const auto& row_of(const Table& table, std::string_view written)
{
    return *std::ranges::find(table, written, [](const auto& row) { return row.written; });
}

const NumberWords& words()
{
    static const NumberWords english("en", "%spellout-cardinal");
    return english;
}

std::string number(std::string_view written)
{
    const std::size_t point = std::min(written.find('.'), written.size());
    const std::string whole = point == 0 ? "" : words()(written.substr(0, point));
    if (point == written.size())
        return whole;
    return fmt::format("{}{}point {}", whole, whole.empty() ? "" : " ",
                       words().each(written.substr(point + 1), " "));
}

// A year, a room, a plane: "1408" is "fourteen oh-eight", "747" is "seven forty-seven", "05" is "oh five".
std::string code(std::string_view written)
{
    if (written.size() == 4)
        return words().spell(written, "%spellout-numbering-year");
    if (written.size() == 3 && !written.ends_with("00"))
        return number(written.substr(0, 1)) + " " + code(written.substr(1));
    return (written.front() == '0' ? "oh " : "") + number(written);
}

std::string ordinal(std::string_view written)
{
    return words().spell(written, "%spellout-ordinal");
}

std::string range(const Written& written)
{
    const std::string from = number(written["from"]), to = written["to"];
    if (to.empty())
        return from;
    return from == number(to) ? from + "-" + from : from + " to " + number(to); // "50-50"
}

std::string speak_count(const Written& written)
{
    const std::string sign = written["sign"];
    return (sign.empty()  ? ""
            : sign == "#" ? "number "
                          : "minus ") +
           range(written) + (written["plus"].empty() ? "" : " plus") + written["joined"];
}

std::string speak_ordinal(const Written& written)
{
    return ordinal(written["number"]) + written["joined"];
}

std::string speak_code(const Written& written)
{
    return written["before"] + code(written["figures"]);
}

std::string speak_pair(const Written& written)
{
    return number(written["from"]) + written["between"] + number(written["to"]);
}

std::string speak_size(const Written& written)
{
    return number(written["from"]) + " by " + number(written["to"]);
}

std::string speak_height(const Written& written)
{
    return number(written["feet"]) + " foot " + number(written["inches"]);
}

std::string speak_phrase(const Written& written)
{
    return std::string(row_of(PHRASES, written.whole()).spoken);
}

std::string speak_fraction(const Written& written)
{
    const std::string whole = written["whole"];
    const std::string_view part = row_of(FRACTIONS, written["part"]).spoken;
    if (whole.empty())
        return std::string(part);
    return fmt::format("{} and {}{}", number(whole), part == "half" ? "a " : "", part);
}

// "a $5 bill" is "a five dollar bill".
std::string speak_money(const Written& written)
{
    const Currency& currency = row_of(CURRENCIES, written["sign"]);
    const std::string country = written["country"], letter = written["letter"], per = written["per"];
    const std::string scale(letter.empty() ? written["scale"] : row_of(SCALES, letter).spoken);
    const std::string article = written["article"], after = per.empty() ? written["joined"] : " per " + per;
    std::string from = written["from"], cents;
    const std::size_t point = from.find('.');
    if (point != from.npos && from.size() - point <= 3 && written["to"].empty() && scale.empty()) {
        cents = from.substr(point + 1);
        cents.resize(2, '0'); // "$2.5"
        from.resize(point);
    }
    const bool one = !article.empty() || !written["bill"].empty() ||
                     (from == "1" && written["to"].empty() && scale.empty());
    const std::string unit = fmt::format("{}{}{}", scale.empty() ? "" : scale + " ",
                                         country.empty() ? "" : row_of(COUNTRIES, country).spoken,
                                         one ? currency.one : currency.many);
    if (cents.empty() || cents == "00")
        return fmt::format("{}{} {}{}", article, cents.empty() ? range(written) : number(from), unit, after);
    const std::string small = fmt::format(
        "{} {}{}", number(cents), cents == "01" || !article.empty() ? currency.cent : currency.cents, after);
    return article + (from == "0" || from.empty() ? small : number(from) + " " + unit + " and " + small);
}

std::string speak_measure(const Written& written)
{
    const Unit& unit = row_of(UNITS, written["unit"]);
    const bool one = !written["article"].empty() || !written["hyphen"].empty() ||
                     (written["from"] == "1" && written["to"].empty());
    return fmt::format("{}{}{} {}", written["article"], written["minus"].empty() ? "" : "minus ",
                       range(written), one ? unit.one : unit.many);
}

std::string speak_time(const Written& written)
{
    const std::string hour = number(written["hour"]), minute = written["minute"], half = written["half"];
    if (hour == "zero")
        return written.whole();
    if (half.empty() && minute == "00")
        return hour + (written["hour"].size() == 2 && written["hour"] > "12" ? " hundred" : " o'clock");
    return hour + (minute.empty() || minute == "00" ? "" : " " + code(minute)) +
           (half.empty() ? "" : " " + (half.contains('.') ? half : to_upper(half))); // "am" is a word, too
}

// "0600 hours"
std::string speak_military_time(const Written& written)
{
    const std::string minute = written["minute"];
    return code(written["hour"]) + (minute == "00" ? " hundred" : " " + code(minute));
}

std::string speak_date(const Written& written)
{
    const std::string day = ordinal(written["day"]), to = written["to"], in_year = written["year"];
    return fmt::format("{} {}{}{}", written["month"], day, to.empty() ? "" : " to " + ordinal(to),
                       in_year.empty() ? "" : ", " + code(in_year));
}

std::string speak_british_date(const Written& written)
{
    const std::string in_year = written["year"];
    return fmt::format("the {} of {}{}", ordinal(written["day"]), written["month"],
                       in_year.empty() ? "" : ", " + code(in_year));
}

std::string speak_years(const Written& written)
{
    const std::string from = written["from"], to = written["to"];
    if (to.size() == 2 && to <= from.substr(2)) // "2024-01" is a month
        return written.whole();
    return written["before"] + code(from) + (to.empty() ? "" : " to " + code(to));
}

std::string speak_decade(const Written& written)
{
    std::string decade = code(written["decade"]);
    if (decade.ends_with('y'))
        decade.replace(decade.size() - 1, 1, "ie");
    return written["before"] + decade + "s";
}

// "1-800-555-0199": by groups, those that end in "00" as hundreds.
std::string speak_telephone(const Written& written)
{
    std::string text = written.whole().front() == '+' ? "plus " : "", group;
    for (char c : written.whole() + " ")
        if (c >= '0' && c <= '9')
            group += c;
        else if (!group.empty()) {
            text += text.empty() || text.ends_with(' ') ? "" : ", ";
            text += group.size() == 3 && group[0] != '0' && group.ends_with("00") ? number(group)
                                                                                  : words().each(group, " ");
            group.clear();
        }
    return text;
}

const std::vector<Definition>& definitions()
{
    static const std::vector<Definition> DEFINITIONS = {
        {"{PHRASE}", any_of_written(PHRASES)},
        {"{FRACTION}", any_of_written(FRACTIONS)},
        {"{COUNTRY}", any_of_written(COUNTRIES)},
        {"{CURRENCY}", any_of_written(CURRENCIES)},
        {"{SCALE}", any_of_written(SCALES)},
        {"{UNIT}", any_of_written(UNITS)},
        {"{NUMBER}", R"({WHOLE}(?:\.\d+)?|(?<!\.)\.\d+)"},
        // What is surely a count: "1250" may be a year or a code.
        {"{COUNT}", R"({GROUPED}(?:\.\d+)?|\d+\.\d+|(?<!\.)\.\d|0|[1-9]\d{0,2}|[1-9]\d{1,2}00|)"
                    R"([1-9]\d*000)"},
        {"{WHOLE}", R"({GROUPED}|\d+)"},
        {"{GROUPED}", R"(\d{1,3}(?:,\d{3})+|\d{1,3}(?:[ \u00A0\u202F]\d{3})*[ \u00A0\u202F]000)"},
        {"{THINGS}", R"( (?!(?:was|is|has|as|its|his|this|does|us)\b))" // " dollars", " people"
                     R"((?:\p{Ll}+s|people|men|women|children|feet)\b)"},
        {"{A}", "(?<article>[Aa]n? )?"},
        {"{BILL}", "(?=(?<bill> (?:bill|note|coin|check|fine|reward|bounty|question|deal)s?\\b))"},
        // A dash before a number may also begin what somebody says.
        {"{MINUS}", R"(−|(?<=\p{Ll} )-|-(?=[\d.]+ ?[°℃℉]))"},
        {"{JOINED}", R"((?<joined>-\p{L}[\p{L}-]*)?)"}, // "5-year-old"
        {"{BEFORE}", "(?<before>(?i:mid|pre|post)-)?"},
        {"{DAY}", R"(3[01]|[12]\d|0?[1-9])"},
        {"{TH}", "st|nd|rd|th|ST|ND|RD|TH"},
        {"{MONTH}", "(?<month>January|February|March|April|May|June|July|August|September|October|November|"
                    "December|(?:Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec)\\.?)"},
    };
    return DEFINITIONS;
}

constexpr Expression EXPRESSIONS[] = {
    {"{PHRASE}", speak_phrase},
    {"9-11"},                                                           // the day, or a range
    {R"(€\d{1,3}\.\d{3}|\d{1,3}\.(?:000|\d{3} ?€|\d{3}(?={THINGS})))"}, // thousands, as Europeans write them
    {R"({CURRENCY}?[1-9]\d{0,2}(?:[ \u00A0\u202F]\d{3})+(?<!000)(?! \d))"},
    {R"((?:[Aa] |(?<whole>\d{1,3}) )?(?<part>{FRACTION}))", speak_fraction},
    {R"((?<whole>\d{1,3})(?<part>[½⅓¼⅔¾]))", speak_fraction},

    // Money
    {R"({A}(?<country>{COUNTRY})?(?<sign>{CURRENCY})(?<from>{NUMBER})(?:[-–]{CURRENCY}?(?<to>{NUMBER}))?)"
     R"((?:(?<letter>{SCALE})|[ -](?<scale>thousand|million|billion|trillion))?(?:/(?<per>\p{L}+)|{BILL}|{JOINED}))",
     speak_money},
    {"{A}(?<from>{NUMBER}) ?(?<sign>{CURRENCY})", speak_money},

    // Times and ratios
    {R"((?<hour>[01]?\d|2[0-3]):(?<minute>[0-5]\d)(?: ?(?<half>[AaPp][Mm]|[ap]\.m))?)", speak_time},
    {R"((?<hour>1[0-2]|[1-9]) ?(?<half>[AaPp][Mm]|[ap]\.m))", speak_time},
    {R"((?<hour>0\d|1[1-9]|2[0-3])(?<minute>[0-5]\d)(?= hours))", speak_military_time},
    {R"(\p{Lu}\p{L}+ \d+:\d)"}, // "Mark 2:5"
    {R"((?<from>\d{1,3}):(?<to>\d{1,3}))", speak_count},

    // Dates and years
    {R"({MONTH} (?<day>{DAY}){TH}?(?:[-–](?<to>{DAY}))?(?:,? (?<year>\d{4}))?(?!{THINGS}))", speak_date},
    {R"((?:[Tt]he )?(?<day>{DAY}){TH}? {MONTH}(?:,? (?<year>\d{4}))?)", speak_british_date},
    {R"({BEFORE}(?<decade>(?:1[1-9]|20)\d0)['’]?s)", speak_decade},
    {R"({BEFORE}['’](?<decade>[2-9]0)['’]?s)", speak_decade},
    {R"((?<decade>[2-9]0)['’]s)", speak_decade},
    {R"((?<before>(?i:the|my|his|her|their|our|your|early|late|mid)[ -])(?<decade>[2-9]0)s)", speak_decade},
    {R"((?<before>(?i:of|in|since|from) )['’](?<figures>\d\d))", speak_code},
    {R"({BEFORE}(?<from>(?:1[1-9]|20)\d\d)(?:[-–](?<to>\d{4}|\d\d))?(?!{THINGS}))", speak_years},
    {R"((?<before>(?i:in|since|until|year) )(?<from>[1-9]\d{3})(?!{THINGS}))", speak_years},

    // Names and telephones
    {R"((?<before>(?i:room|flight|boeing|route|highway|interstate|suite|apartment|unit|gate|bus) ))"
     R"((?<figures>[1-9]\d{2,3}))",
     speak_code},
    {R"((?<before>[Aa] )\.(?<figures>[2-5]\d\d?))", speak_code}, // a gun
    {R"((?<=(?i:call|dial|phone|ring) )(?:999|112)|555-\d{4}|\d{3}-(?!\d\d00)\d{4})", speak_telephone},
    {R"((?:\+?1[-. ])?(?:\(\d{3}\) ?|\d{3}[-. ])\d{3}[-. ]\d{4})", speak_telephone},
    {R"(1-8\d\d-\p{L}[\p{L}-]*)"}, // "1-800-FLOWERS"
    {R"(\+\d{1,3}(?:[-. ]\(?\d+\)?)+|0\d+(?:[- ]\d{2,})*|\d{7,}(?<!000))", speak_telephone},
    {R"(\d(?:[-,]\d){2,})", speak_telephone}, // "3-2-1"
    {R"([Nn]o\.? \d+)"},                      // number, or a refusal

    // Measures
    {R"(\d+m(?: ago|{THINGS}))"}, // minutes, millions
    {"{A}(?<minus>{MINUS})?(?<from>{NUMBER})(?:[-–](?<to>{NUMBER}))?(?: |(?<hyphen>-))?(?<unit>{UNIT})",
     speak_measure},
    {R"((?<from>\d{1,3}) ?[x×] ?(?<to>\d{1,3}))", speak_size},
    {R"((?<from>\d{1,2})(?<between>-\p{Ll}+-)(?<to>\d{1,2}))", speak_pair}, // "1-on-1"
    {R"((?<feet>\d)['’′] ?(?<inches>\d{1,2})(?:"|”|″|'')?)", speak_height}, // 6'2"

    // Any others
    {"(?<number>{WHOLE}){TH}{JOINED}", speak_ordinal},
    {R"((?!Call|Dial)\p{Lu}\p{L}+ [1-9](?!00)\d\d)"}, // "Peugeot 205"
    {R"((?<sign>{MINUS}|#)?(?<from>{COUNT})(?:[-–](?<to>{COUNT}))?(?!['’]s)(?:(?<plus>\+)|{JOINED}))",
     speak_count},
    {R"((?<from>(?!(?:19|20)\d\d\b){WHOLE})(?={THINGS}))", speak_count},
};

}

const Grammar& english_grammar()
{
    static const Grammar grammar(definitions(), EXPRESSIONS);
    return grammar;
}
