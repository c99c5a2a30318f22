/*
 * Checks where sentences and clauses end, and how two pieces of text are joined, over many
 * scripts. In the tables a "|" stands at each expected end. A test strips the marks, lets the code
 * find the ends, and has marked() put them back, so one string is both input and expectation.
 */
#include "language/sentences.h"

#include <doctest/doctest.h>

#include "base/text.h"

namespace {

// "One.|Two.|"
std::string marked(std::string_view text, std::vector<std::size_t> (*ends)(std::u32string_view))
{
    // The ends are counted in code points, not in bytes of UTF-8.
    std::u32string characters = to_code_points(text);
    std::vector<std::size_t> places = ends(characters);
    // Works from the last place to the first, as an insertion shifts what follows it. "One.Two."
    // with ends 4 and 8 gets its mark at 8 first, so 4 still holds.
    while (!places.empty()) {
        characters.insert(places.back(), U"|");
        places.pop_back();
    }
    return to_utf8(characters);
}

}

TEST_CASE("Where sentences end")
{
    // A last piece without a mark is one that may still go on. The same word can go either way:
    // "No. 5" holds together, while "No." before "20 dollars" is a sentence.
    for (std::string_view text : {
             "Almost 3.5 million people.| See www.example.com!| 250.000 Mark",
             "Mr. Johnson and Dr. Lee met J. K. Rowling.| Who?| You and I.| Yes",
             "Am 24. Dezember ist z. B. Schluss.| Er ist 24.| Dann",
             "1. Im 19. Jahrhundert",
             "He lives at No. 5.| No.| 20 dollars.|",
             "А. С. Пушкин родился в Москве.| Это я.|",
             "3...2...1...go!| Wait…| Who is there?| I… he left.|",
             "\"Stop!\" he said.| \"Go!\"| She went.| What?!| No",
             "Il est là.| « Tu viens ? »| — Non.| »Ja!«| Sie ging.|",
             "„Komm!“| Er ging.| „Na gut.“|",
             "他走了。|“你好！”|他说。|\"走吧！\"|",
             "他说：“走吧！”|我们走了。|3.5公斤。|好吗？|你好.|我",
             "वह गया।| फिर क्या?|",
             "أين أنت؟| هنا.|",
             "کہاں ہو؟| یہاں۔|",
             "Πού είσαι;| Εδώ.|",
             "Ո՞վ ես։| Ես։|",
             "We're OK.| Let's go.| All in all.| Up.| No.| 20 dollars.|",
             "We paid",
             "",
         }) {
        std::string plain = replace_all(std::string(text), "|", "");
        CHECK(marked(plain, sentence_ends) == text);
    }
    CHECK(ends_sentence("Yes. "));
    CHECK_FALSE(ends_sentence("I met Dr."));
}

TEST_CASE("Where clauses end")
{
    // The end of a sentence ends a clause too. Marks inside numbers and times, as in 1,000 and
    // 10:30, do not.
    for (std::string_view text : {
             "At 10:30,| he paid 1,000 dollars;| then he left.| Mr. Lee",
             "你好，|我们12：30见、|好吗？|",
             "你好,|我来了",
             "他说：|“走吧",
             "สวัสดี| ผมชื่อ",
             "لا،| شكرا",
         }) {
        std::string plain = replace_all(std::string(text), "|", "");
        CHECK(marked(plain, clause_ends) == text);
    }
}

TEST_CASE("Two parts of a text are joined as its script does")
{
    // Spaces at the seam are reduced to one, or to none where the script writes none. Thai gets
    // one before a number only.
    CHECK(join_texts("No ", " te vayas.") == "No te vayas.");
    CHECK(join_texts("我们", "走吧") == "我们走吧");
    CHECK(join_texts("네,", "알겠습니다") == "네, 알겠습니다");
    CHECK(join_texts("はい。", "NHK") == "はい。NHK");
    CHECK(join_texts("Hello", "! you") == "Hello! you");
    CHECK(join_texts("ไป", "กัน") == "ไปกัน");
    CHECK(join_texts("ราคา", "3.5") == "ราคา 3.5");
    CHECK(join_texts("", "Yes") == "Yes");
}
