#include "voices/text_normalizer.h"

#include <doctest/doctest.h>

namespace {

struct Line {
    std::string written, spoken;
};

void check_lines(const std::string& language, std::initializer_list<Line> lines)
{
    for (const auto& [written, spoken] : lines)
        CHECK(normalize_tts_text(written, language) == spoken);
}

// Wrong words are worse than figures.
void check_kept(const std::string& language, std::initializer_list<std::string> lines)
{
    for (const std::string& line : lines)
        CHECK(normalize_tts_text(line, language) == line);
}

}

TEST_CASE("English numbers as people say them")
{
    check_lines(
        "en-US",
        {
            {"It costs $2.5 a day, or $1.", "It costs two dollars and fifty cents a day, or one dollar."},
            {"We raised $3.5M and US$5 million.",
             "We raised three point five million dollars and five million US dollars."},
            {"a $5 bill, $15/hour, 99¢, 10 €",
             "a five dollar bill, fifteen dollars per hour, ninety-nine cents, ten euros"},
            {"£20-30 thousand, two $20 bills", "twenty to thirty thousand pounds, two twenty dollar bills"},
            {"7,800,000,000 people, 1250 men",
             "seven billion eight hundred million people, one thousand two hundred fifty men"},
            {"Meet me at 9:30am or 10:00.", "Meet me at nine thirty AM or ten o'clock."},
            {"at 10:05, 7 p.m., 0600 hours", "at ten oh five, seven p.m., oh six hundred hours"},
            {"In 1999, 50% came 3rd.", "In nineteen ninety-nine, fifty percent came third."},
            {"from 1939-45, mid-1980s, in her 20s, '05?",
             "from nineteen thirty-nine to forty-five, mid-nineteen eighties, in her twenties, '05?"},
            {"On May 5, 2020, and 4 July", "On May fifth, twenty twenty, and the fourth of July"},
            {"They won 3-2 after 5-10 minutes.", "They won three to two after five to ten minutes."},
            {"It's -20°C at 60 mph, 5km on.",
             "It's minus twenty degrees Celsius at sixty miles per hour, five kilometers on."},
            {"a 5-year-old, 6'2\", 3 1/2 hours", "a five-year-old, six foot two, three and a half hours"},
            {"Call 911 or (212) 555-0187!",
             "Call nine one one or two one two, five five five, zero one eight seven!"},
            {"3...2...1...go!", "three...two...one...go!"},
            {"24/7 since 9/11, 50-50, 1.5x",
             "twenty-four seven since nine eleven, fifty-fifty, one point five times"},
            {"Boeing 747, Apollo 13, Room 1408, 007",
             "Boeing seven forty-seven, Apollo thirteen, Room fourteen oh-eight, double oh seven"},
        });
    check_kept("en",
               {"A+ in C++, B2B, MP3, 4K, F-16", "joe99@example.org, www.site24.com/7",
                "version 2.0.1, 1-800-FLOWERS", "-5 minutes!", "20s left", "2+2=4", "01/02/2003, 2024-01-05",
                "12345, Peugeot 205", "20.000 soldiers, 1,5 liters", "1:23:45", "No. 5", "¥5000", "12个"});
}

TEST_CASE("Chinese numbers as people say them")
{
    check_lines("zh-CN", {
                             {"第2个问题涨了3.2个百分点", "第二个问题涨了三点二个百分点"},
                             {"中国有5000年历史", "中国有五千年历史"},
                             {"2020-2024年，90后在2楼", "二零二零到二零二四年，九零后在二楼"},
                             {"2000年前，1998年12月2日", "两千年前，一九九八年十二月二日"},
                             {"$500万，¥3.5万，$3.5M", "五百万美元，三点五万元，三百五十万美元"},
                             {"2个人，2万块，12个，2-3天", "两个人，两万块，十二个，两到三天"},
                             {"10:05出发，２：００到", "十点零五分出发，两点到"},
                             {"以3-1获胜，比分是21:15", "以三比一获胜，比分是二十一比十五"},
                             {"10-15%，100%，2/3", "百分之十到十五，百分之百，三分之二"},
                             {"-5℃，1米75，60kg", "零下五摄氏度，一米七五，六十公斤"},
                             {"快打120！13812345678", "快打幺二零！幺三八幺二三四五六七八"},
                             {"波音747，302房间，9·11", "波音七四七，三零二房间，九一一"},
                         });
    check_lines("zh-TW", {{"2隻貓，3萬塊，有5000年的歷史", "两隻貓，三萬塊，有五千年的歷史"}});
    check_kept("zh", {"我得了A+", "5G网络，B2B，No.1", "520我爱你", "98年夏天", "1:23:45开始"});
}

TEST_CASE("lines that keep their figures")
{
    check_kept("de", {"3,5 Millionen am 12."});
    check_kept("", {"12 apples"});
    check_kept("zh", {"12 apples", std::string(1'000'000, '7')});
    check_kept("en", {std::string(1'000'000, '7')});
    CHECK(normalize_tts_text(std::string(4000, '7'), "en").size() > 4000);
}
