#include "subtitles/text_layout.h"

#include <doctest/doctest.h>

TEST_CASE("Lines are broken where the language allows")
{
    const TextFont font{"DejaVu Sans Mono"}; // each letter is as wide as another
    const double letter = subtitle_text_width("a", font, 20);
    struct Case {
        const char* text;
        double letters; // fit into a line
        const char* wrapped;
    };
    for (auto [text, letters, wrapped] : {
             Case{"aaaa bbbb", 8.5, "aaaa\nbbbb"},
             Case{"aaaa bbbb", 9.5, "aaaa bbbb"},
             Case{"Съешь ещё булок", 10, "Съешь ещё\nбулок"}, // no wider than Latin
             Case{"aa bbbbbbbb cc", 4.5, "aa\nbbbb\nbbbb\ncc"},
             Case{"e\u0301e\u0301e\u0301", 2.5, "e\u0301e\u0301\ne\u0301"}, // never between letter and accent
             Case{"aa aa\nbb bb", 9, "aa aa\nbb bb"},       // a break of its own begins the next line anew
             Case{"aaa bbb ccc d", 12, "aaa bbb\nccc d"},   // no single word on the last line
             Case{"aaa bbbbbb ccc", 6, "aaa\nbbbbbb\nccc"}, // nor a word cut for that
             Case{"ab", 0.5, "a\nb"},                       // no letter fits, each gets a line
             Case{"a\n b", 0, "a\n b"},
             Case{"   ", 3, "   "},
             Case{"", 3, ""},
             Case{"你好世界你好世界", 6, "你好世界\n你好世界"},
             Case{"我们的生活", 6, "我们的\n生活"}, // never within a word
             Case{"新しい生活を始めた", 6, "新しい\n生活を\n始めた"},
             Case{"彼はヴァイオリン", 9, "彼は\nヴァイオリン"},
             Case{"สวัสดีชาวโลก", 4.5, "สวัสดี\nชาวโลก"}, // between words, which have no blank
             Case{"안녕하세요 여러분", 9, "안녕하세요\n여러분"},
         }) {
        CAPTURE(text);
        CHECK(wrap_subtitle_text(text, letters * letter, font, 20) == wrapped);
    }
}

TEST_CASE("Each line reads in the direction of the whole text")
{
    CHECK(mark_direction("YouTube and 42") == "YouTube and 42");
    CHECK(mark_direction("YouTube هو\nموقع") == "\u200FYouTube هو\n\u200Fموقع");
    CHECK(mark_direction("مرحبا Tom!") == "\u200Fمرحبا Tom!");
    CHECK(mark_direction("שלום means peace") == "\u200Eשלום means peace");
}

TEST_CASE("Each character has a font that can draw it; what none can is left out")
{
    auto drawn = [](std::string_view text) {
        std::string whole;
        for (const FontRun& run : subtitle_font_runs(text, {"Times New Roman"}))
            whole += run.text;
        return whole;
    };
    CHECK(drawn("Hi 😀🤣 שלום العربية 你好") ==
          "Hi 😀🤣 שלום العربية 你好");
    CHECK(drawn("👍🏽 \U0010FFFD!") == "👍 !"); // outlines have no colours

    auto last_font = [](std::string_view text) { return subtitle_font_runs(text, {"Inter"}).back().font; };
    CHECK(last_font("a") == subtitle_font({"Inter"}));
    CHECK(last_font("العربية שלום") == last_font("שלום")); // whatever stands before it
}
