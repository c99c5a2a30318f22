/*
 * Checks the two steps that bring a cue's text to Chatterbox: preparation rewrites case,
 * punctuation and clock times, and the encoder turns the result into ids. The first two cases take
 * the steps apart; the last chains them and accepts no unknown letter.
 */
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
    // The first id is the language's tag, found whatever its case. Without a tag for pt-BR, the
    // ids 303 to 305 spell it out in brackets before the text. The encoder does not prepare text
    // itself, so a composed letter such as U+011F becomes 1, the unknown id.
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

TEST_CASE("a cue's text as Chatterbox learned to read it")
{
    struct Case {
        const char *text, *prepared;
    };
    // A colon stays only directly between digits. Runs of blanks shrink before dots become a comma
    // and a blank, which is why "Wait... what" ends up with two. Empty text gets no full stop.
    for (auto [text, prepared] : {
             Case{"Hello World", "hello world."},
             Case{"okay   then", "okay then."},
             Case{"Note: done", "note, done."},
             Case{"12:30: \u0661\u0662:\u0663\u0660 or 5: 4", "12:30, \u0661\u0662:\u0663\u0660 or 5, 4."},
             Case{"A - B", "a, b."},
             Case{"Hi ,", "hi,"},
             Case{"Really?!", "really?!"},
             Case{"Yes\u2026", "yes,"},
             Case{"\u017B\u00F3\u0142\u0107", "z\u0307o\u0301\u0142c\u0301."},
             Case{"Wait... what", "wait,  what."},
             Case{"\u201CNo\u201D \u2014 it\u2019s", "\"no\" - it's."},
             Case{"", ""},
         }) {
        // Greek leaves digits as they are; English, below, reads clock times out as words.
        CHECK(prepare_chatterbox_text(text, "el") == prepared);
    }
    CHECK(prepare_chatterbox_text("At 10:05", "en") == "at ten oh five.");
}

TEST_CASE("Chatterbox knows every letter of its languages")
{
    constexpr std::int64_t UNKNOWN = 1;
    for (const char* text : {
             "The quick brown fox jumps over the lazy dog; naïve café!",
             "Pchnąć w tę łódź jeża lub ośm skrzyń fig. ZAŻÓŁĆ",
             "Съешь же ещё этих Мой Ёж",
             "أنا آكل الخبز، مؤمن إلى شاطئ؟",
             "Ξεσκεπάζω την ψυχοφθόρα ΐ Ώς",
             "PİJAMALI hasta yağız şoföre çabucak güvendi",
             "Yxskäftbud, ge vår WC-zonmö IQ-hjälp",
             "Høj bly gom vandt fræk sexquiz på wc",
         }) {
        CAPTURE(text);
        // Preparation has to come first: it splits accented letters into a base and a mark, and
        // the tokenizer knows those parts.
        const auto ids =
            encode_chatterbox_text(load_chatterbox_tokenizer(), "en", prepare_chatterbox_text(text, "el"));
        CHECK(std::ranges::count(ids, UNKNOWN) == 0);
    }
}
