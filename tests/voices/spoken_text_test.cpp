#include "voices/spoken_text.h"

#include <doctest/doctest.h>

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

TEST_CASE("a line as the voice reads it")
{
    struct Case {
        std::string language, written, read;
    };
    for (const auto& [language, written, read] : {
             Case{"en", "3...2...1...go!", "        Three. two. one. go!"},
             Case{"de", "3...2...1...los!", "        3. 2. 1. los!"},
             Case{"en", "What...? I don't know... yet.", "What? I don't know. yet."},
             Case{"en", "I finally got an A+", "I finally got an A+."},
             Case{"de", ".5 ist die Hälfte von 1", ".5 ist die Hälfte von 1."},
             Case{"zh", "我得了A+", "我得了 A+。"},
             Case{"zh", "他说：“我30岁。”", "他说：“我三十岁。”"},
             Case{"zh", "涨了3.2个百分点", "涨了三点二个百分点。"},
         })
        CHECK(prepare_spoken_text(written, language) == read);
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
