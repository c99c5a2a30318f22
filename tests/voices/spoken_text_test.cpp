#include "voices/spoken_text.h"

#include <doctest/doctest.h>

#include "voices/text_normalizer.h"

TEST_CASE("punctuation that speech models trip over")
{
    struct Case {
        std::string written, cleaned;
    };
    for (const auto& [written, cleaned] : {
             Case{"你好……", "你好。"},
             Case{"Wait...", "Wait."},
             Case{"Hi.... there", "Hi. there"},
             Case{"好！！！", "好！"},
             Case{"真的！？", "真的？！"},
             Case{"a,,,b", "a,b"},
             Case{"我喜欢【苹果】", "我喜欢\"苹果\""},
             Case{"[a] [b]", "\"a\" \"b\""},
             Case{"【无右括号", "【无右括号"},
             Case{"我用iPhone手机", "我用 iPhone 手机"},
             Case{"2024年", "2024年"},
             Case{"版本3.5发布", "版本 3.5 发布"},
             Case{"你好 ，世界", "你好，世界"},
             Case{"（ 注 ）", "（注）"},
             Case{"zero\u200Bwidth\tand tab", "zerowidth and tab"},
         })
        CHECK(clean_tts_punctuation(written) == cleaned);
}

TEST_CASE("a line begins and ends as a sentence")
{
    struct Case {
        std::string written, tidied;
    };
    for (const auto& [written, tidied] : {
             Case{"  ", ""},
             Case{"...hello world", "        Hello world."},
             Case{"this is a longer english sentence", "This is a longer english sentence."},
             Case{"...", "        ..."},
             Case{"你好", "你好。"},
             Case{"你好，", "你好。"},
             Case{"你好！", "你好！"},
             Case{"他说\"苹果\"", "他说\"苹果\"。"}, // the quote of an aside stays
             Case{"straße und\nweg und ziel", "Straße und weg und ziel."},
         })
        CHECK(tidy_tts_text(written) == tidied);
}

TEST_CASE("numbers are written out where the language is certain")
{
    struct Case {
        std::string language, written, spoken;
    };
    for (const auto& [language, written, spoken] : {
             Case{"en-US", "$3.50 at 10:05", "three dollars and fifty cents at ten oh five"},
             Case{"en", "$1 or $3.5 million", "one dollar or three point five million dollars"},
             Case{"en", "In 1999, 50% of 1,200 came 3rd.",
                  "In nineteen ninety-nine, fifty percent of one thousand two hundred came third."},
             Case{"en", "MP3 and 4K stay, 007 does not", "MP3 and 4K stay, zero zero seven does not"},
             Case{"en", "Meet at 10:00 or 7:30 pm.", "Meet at ten o'clock or seven thirty pm."},
             Case{"zh-CN", "2024年有2个人和3.5%", "二零二四年有两个人和百分之三点五"},
             Case{"zh", "10:05到了12号", "十点零五分到了十二号"},
             Case{"de", "3,5 Millionen am 12.", "3,5 Millionen am 12."},
             Case{"", "12 apples", "12 apples"},
             Case{"en", "12个", "12个"},
         })
        CHECK(normalize_tts_text(written, language) == spoken);
}

TEST_CASE("texts as no subtitle has them")
{
    CHECK(normalize_tts_text(std::string(4000, '7'), "en").size() > 4000);
    CHECK(normalize_tts_text(std::string(1'000'000, '7'), "zh").size() == 1'000'000);
}

TEST_CASE("long texts are cut where they pause")
{
    const std::string sentence(59, 'a'), three = sentence + ". " + sentence + ". " + sentence + ".";
    CHECK(split_text_for_synthesis(three) ==
          std::vector<std::string>{sentence + ". " + sentence + ".", sentence + "."});
    const std::string part(69, 'b');
    CHECK(split_text_for_synthesis(part + ", " + part + ", " + sentence + ".") ==
          std::vector<std::string>{part + ", " + part + ",", sentence + "."});

    const std::string han = "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十"
                            "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十。";
    CHECK(split_text_for_synthesis(han + han + han) == std::vector<std::string>{han + han, han});

    for (const std::string& whole : {
             std::string("Short. Text."),
             std::string("  Sixty characters in two sentences. They come back as they were, blanks too.  "),
             std::string(200, 'c'),
             std::string(100, 'd') + "3.5" + std::string(100, 'd'), // a number is not torn apart
         })
        CHECK(split_text_for_synthesis(whole) == std::vector{whole});
}
