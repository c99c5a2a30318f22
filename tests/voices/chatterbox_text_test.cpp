#include <algorithm>

#include <doctest/doctest.h>

#include "base/text.h"
#include "voices/chatterbox/spoken_text.h"
#include "voices/chatterbox/tokenizer.h"

TEST_CASE("text becomes the numbers that Chatterbox reads")
{
    const ChatterboxTokenizer& tokenizer = load_chatterbox_tokenizer();
    CHECK(tokenizer.vocab.size() == 2352);
    CHECK(tokenizer.merges.size() == 265);
    CHECK(tokenizer.added_tokens.size() == 118);

    using Ids = std::vector<std::int64_t>;
    struct Case {
        const char *language, *text;
        Ids ids; // between those that are always there
    };
    for (const auto& [language, text, ids] : {
             Case{"EN", "Hi there", {708, 284, 22, 2, 172}},
             Case{"en", "", {708}},
             Case{"en", "hello, world", {708, 62, 84, 28, 7, 2, 179, 79}},
             Case{"en", "a  b", {708, 14, 2, 2, 15}},
             Case{"en", "x\ty", {708, 37, 38}}, // only a blank is spoken
             Case{"en", "[music] ok", {708, 617, 2, 166}},
             Case{"en", "[SPACE]", {708, 2}},
             Case{"ar", "", {721}},
             Case{"pt-BR", "ola", {303, 29, 33, 8, 243, 305, 28, 25, 14}}, // there is no such tag
             Case{"tr", "\u011F", {712, 1}},
             Case{"en", "don't", {708, 17, 47, 4, 33}},
         }) {
        CAPTURE(text);
        Ids whole = {6563, 255};
        whole.insert(whole.end(), ids.begin(), ids.end());
        whole.insert(whole.end(), {0, 6561, 6561});
        CHECK(encode_chatterbox_text(tokenizer, language, text) == whole);
    }
}

TEST_CASE("letters that Chatterbox does not know become those that it knows")
{
    struct Block {
        char32_t first, last;
        int folded;
    };
    for (auto [first, last, folded] : {
             Block{0x0000, 0x00FF, 0},
             Block{0x0100, 0x017F, 112},
             Block{0x0180, 0x024F, 103},
             Block{0x0250, 0x02FF, 0}, // phonetic letters and free-standing marks
             Block{0x0300, 0x036F, 4},
             Block{0x0370, 0x03FF, 39},
             Block{0x0400, 0x052F, 52},
             Block{0x0530, 0x058F, 1},
             Block{0x0590, 0x05FF, 0},
             Block{0x0600, 0x06FF, 12},
             Block{0x0700, 0x1DFF, 0},
             Block{0x1E00, 0x1EFF, 246},
             Block{0x1F00, 0x1FFF, 0},
             Block{0x2000, 0x206F, 25},
             Block{0x2C60, 0x2C7F, 2},
             Block{0xA720, 0xA7FF, 6},
             Block{0xFF00, 0xFFEF, 94},
         }) {
        CAPTURE(std::uint32_t{first});
        int count = 0;
        for (char32_t character = first; character <= last; character++) {
            const std::string text = to_utf8({&character, 1});
            count += fold_to_vocabulary(text) != text;
        }
        CHECK(count == folded);
    }
    CHECK(fold_to_vocabulary("\u0100\u0132\u01C5\u0340\u037E\u0587\u0622\u2025\uFF21\u0101\u00E9") ==
          "AIJDz;\u0565\u0582\u0627..A\u0101\u00E9");
}

TEST_CASE("a cue's text as Chatterbox reads it best")
{
    struct Case {
        const char *text, *prepared;
    };
    for (auto [text, prepared] : {
             Case{"hello world", "Hello world."},
             Case{"okay   then", "Okay then."},
             Case{"Note: done", "Note, done."},
             Case{"A - B", "A, B."},
             Case{"Hi ,", "Hi,"},
             Case{"Really?!", "Really?!"},
             Case{"Yes\u2026", "Yes,"},
             Case{"\u00DFig", "SSig."},
             Case{"x \u1E00 \u01C6 \u00E9", "X A dz \u00E9."},
             Case{"\u03A4\u03B9\u037E", "\u03A4\u03B9;."},
             Case{"Wait... what", "Wait,  what."},
             Case{"\u201CNo\u201D \u2014 it\u2019s", "\"No\" - it's."},
             Case{"", ""},
         }) {
        CHECK(prepare_chatterbox_text(text, "el") == prepared);
    }
    CHECK(prepare_chatterbox_text("at 10:05", "en") == "At ten oh five.");
}
