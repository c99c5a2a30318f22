/*
 * Says how numbers in Chinese text are read aloud. Each expression pairs a pattern with a function
 * that gets the named groups of a match and builds the spoken words from them. Those functions
 * share a few ways to read a number: as a quantity, as a count of things, or figure by figure. The
 * patterns are put together from the named parts in `definitions`, and the table runs from narrow
 * cases such as dates and money down to bare numbers.
 */
#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "voices/expressions.h"

namespace {

struct Unit {
    std::string_view written, spoken;
};
constexpr Unit CURRENCIES[] = {{"US$", "美元"}, {"HK$", "港元"}, {"NT$", "台币"},
                               {"$", "美元"},   {"＄", "美元"},  {"€", "欧元"},
                               {"£", "英镑"},   {"¥", "元"},     {"￥", "元"}};
constexpr Unit UNITS[] = {
    {"km/h", "公里每小时"}, {"km", "公里"}, {"m", "米"}, {"cm", "厘米"},   {"mm", "毫米"},  {"kg", "公斤"},
    {"mg", "毫克"},         {"ml", "毫升"}, {"x", "倍"}, {"°C", "摄氏度"}, {"℃", "摄氏度"}, {"°", "度"}};

// There is no answer for a text that is not in the table: `written` must be one of its entries.
// This holds because the patterns take their signs and units from the same tables.
template <class Table>
std::string spoken_for(const Table& table, std::string_view written)
{
    return std::string(std::ranges::find(table, written, &Unit::written)->spoken);
}

const NumberWords& words()
{
    static const NumberWords chinese("zh", "%spellout-cardinal-alternate2"); // 两千, not 二千
    return chinese;
}

// Reads digit by digit with nothing between. The number words say 两 for a 2, which is wrong in a
// row of figures, so 25 is turned from 两五 into 二五.
std::string figures(std::string_view written)
{
    return replace_all(words().each(written, ""), "两", "二");
}

// The whole part is read as a quantity and the decimals as figures: 12.25 is 十二点二五. A single digit
// goes through `figures`, which makes a lone 2 二 and not 两.
std::string number(std::string_view written)
{
    // Without a point `find` gives npos, which is cut down to the length, so the whole text counts
    // as the whole part.
    const std::size_t point = std::min(written.find('.'), written.size());
    const std::string_view whole = written.substr(0, point);
    const std::string text = whole.size() == 1 ? figures(whole) : words()(whole);
    return point == written.size() ? text : text + "点" + figures(written.substr(point + 1));
}

// Before what is counted: 两个.
std::string count(std::string_view written)
{
    // The text must be just "2": 2.5 is still 二点五.
    return written == "2" ? "两" : number(written);
}

// Reads one number or a range, with `spoken` for both ends: 2-3 is 两到三 with `count` and 二到三 with
// `number`. Groups that are empty add nothing. With `from` empty, 到 comes first, for the tail of a
// range such as the "-5日" in "3月-5日". A minus is said once, as 零下, for the whole range.
std::string speak_range(const Written& written, std::string (*spoken)(std::string_view))
{
    const std::string from = written["from"], to = written["to"];
    return (written["minus"].empty() ? "" : "零下") + (from.empty() ? "" : spoken(from)) +
           (to.empty() ? "" : "到" + spoken(to));
}

std::string speak_number(const Written& written)
{
    return speak_range(written, number);
}

std::string speak_count(const Written& written)
{
    return speak_range(written, count);
}

// `then` is the second half of a name made of two numbers: 9/11 is 九一一.
std::string speak_figures(const Written& written)
{
    return speak_range(written, figures) + figures(written["then"]);
}

std::string speak_ordinal(const Written& written)
{
    return "第" + speak_number(written);
}

// Here a minus is 负, not the 零下 of temperatures. 百分之 is said once for a range, so 20%-30% is
// 百分之二十到三十. A `from` of 100 becomes 百分之百 instead of 百分之一百.
std::string speak_percent(const Written& written)
{
    return std::string(written["minus"].empty() ? "" : "负") + "百分之" +
           (written["from"] == "100" ? "百" : number(written["from"])) +
           (written["to"].empty() ? "" : "到" + number(written["to"]));
}

// The bottom is said first: 3/4 is 四分之三.
std::string speak_fraction(const Written& written)
{
    return number(written["bottom"]) + "分之" + number(written["top"]);
}

std::string speak_money(const Written& written)
{
    std::string amount = written["from"];
    if (const std::string letter = written["letter"]; !letter.empty()) { // "3.5M" is 350万
        const std::size_t point = std::min(amount.find('.'), amount.size());
        amount.erase(point, 1);
        // The point is taken out and zeros are filled in up to its old place plus the letter's
        // power: "3.5M" becomes "35", then seven digits, "3500000". "20K" has no point, so its
        // length counts as the place, and it becomes "20000".
        amount.resize(point + (letter == "K" ? 3 : letter == "M" ? 6 : 9), '0');
    }
    // The sign moves behind the amount, and a scale stays between them: $2亿 is 两亿美元.
    return count(amount) + written["scale"] + spoken_for(CURRENCIES, written["sign"]);
}

std::string speak_score(const Written& written)
{
    return number(written["from"]) + "比" + number(written["against"]);
}

std::string speak_time(const Written& written)
{
    // The hour is counted, so 2:00 is 两点, and a full hour has no minutes. A minute below ten keeps
    // its zero: 3:05 is 三点零五分. The pattern asks for two digits of minutes, so `front` has one to
    // look at.
    const std::string hour = count(written["hour"]) + "点", minute = written["minute"];
    return minute == "00" ? hour : hour + (minute.front() == '0' ? "零" : "") + number(minute) + "分";
}

std::string speak_date(const Written& written)
{
    return fmt::format("{}年{}月{}日", figures(written["year"]), number(written["month"]),
                       number(written["day"]));
}

// Works on the whole match instead of groups. Comma, hyphen and blank come before '0' in ASCII and
// turn into a pause: 3-2-1 is 三，二，一.
std::string speak_countdown(const Written& written)
{
    std::string text;
    for (char c : written.whole())
        text += c < '0' ? "，" : figures(std::string(1, c));
    return text;
}

// As numbers are given by telephone, where 一 is easily misheard.
std::string speak_telephone(const Written& written)
{
    return replace_all(speak_countdown(written), "一", "幺");
}

// The pattern takes in the unit along with the number, so the unit has to be said here: 2km is
// 两公里, -5°C is 零下五摄氏度.
std::string speak_unit(const Written& written)
{
    return speak_count(written) + spoken_for(UNITS, written["unit"]);
}

// Named parts of the patterns. {NUMBER} has to try groups of thousands first, or it would take
// just the 1 of 1,234. {COUNT} takes 0 to 99, whole hundreds, decimals and numbers with commas.
// {MEASURE} uses {SCALE} and {THING}, which stand below it.
const std::vector<Definition>& definitions()
{
    static const std::vector<Definition> DEFINITIONS = {
        {"{CURRENCY}", any_of_written(CURRENCIES)},
        {"{UNIT}", any_of_written(UNITS)},
        {"{NUMBER}", R"((?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)"},
        // What is surely a count: 747 may be a plane.
        {"{COUNT}", R"(\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+\.\d+|0|[1-9]\d?|[1-9]\d*00)"},
        {"{TO}", "[-~～–—至到]"},
        {"{YEAR}", R"(1[1-9]00|2000|[1-9]\d(?!00)\d\d)"}, // 5000年 is how long something lasts
        // 两个, 两年, but not 两年级
        {"{MEASURE}", " ?(?!年[级級]|次元|人[转轉]|分之|[点點]\\d+(?![\\d分]))[多几幾余]?"
                      "(?:{SCALE}|{THING}|小[时時]|英[里镑鎊]|平方|美[元金]|[欧歐日港]元)"},
        {"{THING}",
         "[个個位隻只条條张張本次件天年种種名家人周週秒块塊元米公斤岁歲倍杯瓶碗双雙对對套辆輛架艘台部"
         "集层層间間座把支枝根片份封首句段场場届屆回遍趟顿頓口声聲步颗顆粒头頭匹群页頁门門股滴道节節幅"
         "面点點分箱包盒袋盘盤朵棵栋棟吨噸字男女]"},
        {"{SCALE}", "[百千万萬亿億]"},
        {"{PLACE}", " ?[月日号號楼樓级級度后後]"}, // 二月, not 两月
    };
    return DEFINITIONS;
}

// What a lookahead asks for is not part of the match, so the functions need not say it: in
// 1998-1999年 the match ends before 年. What is matched must be said or is dropped on purpose, such
// as the first 年 of 1998年-1999年. Some texts fit several entries, so mind the order: 3:15 fits both
// time and score, and time stands first, while 3:75 can just be a score. 1900 fits both the bare
// year and {COUNT}.
constexpr Expression EXPRESSIONS[] = {
    {"第 ?(?<from>\\d+)(?:{TO}(?<to>\\d+))?", speak_ordinal},

    // Years and dates
    {R"((?<year>(?:19|20)\d\d)(?<mark>[-/.])(?<month>1[0-2]|0?[1-9])\k<mark>(?<day>3[01]|[12]\d|0?[1-9]))",
     speak_date},
    {R"((?<from>\d{4})(?= ?(?:多年|年的?[历歷]史)))", speak_number},
    {R"((?:(?=\d+ ?年[前来來](?![后後]))|(?<=[等活]了|[近约約有今]))(?<from>\d\d00)(?= ?年))", speak_number},
    {"(?<from>{YEAR})(?: ?年?{TO}(?<to>{YEAR}))?(?= ?年)", speak_figures},
    {"(?<from>[5-9][05]|0[05])(?=[后後](?!面))", speak_figures}, // 90后
    {R"((?<from>0\d)(?= ?年))", speak_figures},
    {R"([6-9]\d ?年(?!代))"}, // 98年: a year, or how many
    {R"((?<from>\d{1,2})[·•](?<then>\d{1,2}))", speak_figures},
    {R"((?<from>9)[./]?(?<then>11)(?=事件|恐怖|[袭襲]))", speak_figures},

    // Shares and money
    {R"((?<minus>(?<=\p{Han})[-−])?(?<from>{NUMBER})(?:[%％]?{TO}(?<to>{NUMBER}))? ?[%％])", speak_percent},
    {R"((?<top>[1-9])/(?<bottom>[2-58]|100?))", speak_fraction},
    {"(?<sign>{CURRENCY})(?<from>{NUMBER}) ?(?:(?<letter>[KMB])|(?<scale>{SCALE}+))?(?:美?元)?", speak_money},
    {"(?<from>{NUMBER})(?<scale>{SCALE}*)(?<sign>{CURRENCY})", speak_money},

    // Scores and times
    {R"((?<=以|比分|比分是|比分为|比分為|[胜勝赢贏输輸])(?<from>\d{1,3})[-:：](?<against>\d{1,3}))",
     speak_score},
    {R"((?<hour>[01]?\d|2[0-4])[:：](?<minute>[0-5]\d))", speak_time},
    {R"((?<from>\d{1,3})[:：](?<against>\d{1,3}))", speak_score},

    // Telephones, rooms, planes
    {R"((?<=[打拨撥叫])(?:1\d\d|911|999)|1\d{10}|0\d+(?:[- ]\d{3,})*|\d{3,4}(?:[- ]\d{3,4}){2}|\d{7,}(?<!000))",
     speak_telephone},
    {R"(\d{3,4}(?=室|[号號]?房)|(?<=波音|空客|航班|房间|房間)\d{3,4})", speak_telephone},
    {R"(\d(?:[-,]\d){2,})", speak_countdown},

    // Measures
    {R"((?<minus>[-−](?=[\d.]+ ?[°℃度]))?(?<from>{NUMBER})(?:{TO}(?<to>{NUMBER}))? ?(?<unit>{UNIT}))",
     speak_unit},
    {"(?<minus>[-−])(?<from>{NUMBER})(?:{TO}(?<to>{NUMBER}))?(?=度)", speak_number},
    {R"((?<=[1-9]米)(?<from>\d\d)(?![厘公]))", speak_figures}, // 1米75
    {"(?<from>{NUMBER})(?:{TO}(?<to>{NUMBER}))?(?={MEASURE})", speak_count},
    {"(?<from>{NUMBER})(?:{TO}(?<to>{NUMBER}))?(?={PLACE})", speak_number},
    {"(?<=[年月日号號点點度元岁歲万萬亿億])[-~～–—](?<to>{NUMBER})(?={MEASURE}|{PLACE})", speak_number},

    {R"((?<from>(?:19|20)\d\d))", speak_figures},
    {"(?<from>{COUNT})", speak_number},
};

}

// Built by the first call and then shared, so the patterns are put together once.
const Grammar& chinese_grammar()
{
    static const Grammar grammar(definitions(), EXPRESSIONS);
    return grammar;
}
