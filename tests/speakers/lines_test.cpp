#include <doctest/doctest.h>

#include "base/text.h"
#include "speakers/line_alignment.h"
#include "speakers/line_speakers.h"
#include "speakers/line_split.h"

using namespace std::chrono_literals;

namespace {

SrtCue line(std::chrono::milliseconds start, std::chrono::milliseconds end, std::string text)
{
    return {1, start, end, std::move(text), {}};
}

std::vector<std::string> texts_of(const std::vector<SrtCue>& lines)
{
    std::vector<std::string> texts;
    for (const SrtCue& cue : lines)
        texts.push_back(cue.text);
    return texts;
}

}

TEST_CASE("What was heard is found again in the lines")
{
    const std::vector<SrtCue> lines = {line(0s, 4s, "你好，我們走。"), line(4s, 6s, "Yes. No!"),
                                       line(6s, 8s, "changed by hand"), line(8s, 9s, "end")};
    const std::vector<TimedSegment> chunks = {{"你好", 0s, 1s},     {"我们走 Yes", 1s, 5s}, {"...", 5s, 5s},
                                              {"No", 20s, 21s},     {"No", 5s, 6s}, // said twice, meant once
                                              {"as heard", 6s, 8s}, {"end", 8s, 9s}};
    auto spans = align_chunks_to_lines(lines, chunks);
    CHECK(spans[0] == std::vector<SpokenSpan>{{0s, 1s, 0, 3}, {1s, 5s, 3, 7}});
    CHECK(spans[1] == std::vector<SpokenSpan>{{1s, 5s, 0, 5}, {5s, 6s, 5, 8}});
    CHECK(spans[2].empty());
    CHECK(spans[3].empty());

    spans = align_chunks_to_lines(std::vector{line(0s, 4s, "座標在這裡")},
                                  std::vector<TimedSegment>{{"坐标", 0s, 1s}});
    CHECK(spans[0] == std::vector<SpokenSpan>{{0s, 1s, 0, 2}});

    // A line begins with its voice, and the recogniser's pieces before it.
    spans =
        align_chunks_to_lines(std::vector{line(5s, 8s, "Well, yes."), line(9s, 10s, "No.")},
                              std::vector<TimedSegment>{{"Well", 1s, 4s}, {"yes", 4s, 8s}, {"No", 8s, 10s}});
    CHECK(spans[0] == std::vector<SpokenSpan>{{5s, 5s, 0, 6}, {5s, 8s, 6, 10}});
    CHECK(spans[1] == std::vector<SpokenSpan>{{9s, 10s, 0, 3}});
}

TEST_CASE("Lines are cut where the speaker changes")
{
    using Turns = std::vector<SpeakerTurn>;
    struct Case {
        std::string_view name;
        SrtCue whole;
        Turns turns;
        std::vector<std::string> texts;
        std::chrono::milliseconds cut = 0ms; // the first
    };
    const SrtCue answer = line(10s, 14s, "Are you there? Yes, I am.");
    const std::string text = answer.text;
    for (const Case& c : std::vector<Case>{
             {"next to each other",
              answer,
              {{9.5, 12, "A"}, {12.01, 15, "B"}},
              {"Are you there?", "Yes, I am."},
              12s},
             {"a pause between",
              answer,
              {{9.5, 12, "A"}, {12.2, 15, "B"}},
              {"Are you there?", "Yes, I am."},
              12100ms},
             {"the times are not exact",
              line(0s, 4s, "Are you coming with us tonight? No, I have to work."),
              {{0, 1.8, "A"}, {1.8, 4, "B"}},
              {"Are you coming with us tonight?", "No, I have to work."},
              1800ms},
             {"one voice", answer, {{9.5, 12, "A"}, {12.2, 15, "A"}}, {text}},
             {"near the edge", answer, {{9, 10.5, "A"}, {10.5, 15, "B"}}, {text}},
             {"a short turn joins", answer, {{9, 11, "A"}, {11, 11.6, "B"}, {11.6, 15, "A"}}, {text}},
             {"an interjection", answer, {{9, 15, "A"}, {11, 12.5, "B"}}, {text}},
             {"too few words", line(0s, 4s, "Yes!"), {{0, 2, "A"}, {2, 4, "B"}}, {"Yes!"}},
             {"nothing but marks", line(0s, 4s, "Yes ..."), {{0, 2, "A"}, {2, 4, "B"}}, {"Yes ..."}},
             {"Chinese, at a comma close by",
              line(0s, 3s, "你好吗，很好谢谢你的关心"),
              {{0, 1.2, "A"}, {1.2, 3, "B"}},
              {"你好吗，", "很好谢谢你的关心"},
              1200ms},
             {"Thai, between words",
              line(0s, 4s, "สวัสดีครับสบายดีไหม"),
              {{0, 2, "A"}, {2, 4, "B"}},
              {"สวัสดีครับ", "สบายดีไหม"},
              2s},
             {"three pieces",
              line(0s, 6s, "one two three four five six"),
              {{0, 2, "A"}, {2, 4, "B"}, {4, 6, "A"}},
              {"one two", "three four", "five six"},
              2s},
         }) {
        CAPTURE(c.name);
        const std::vector<std::vector<SpokenSpan>> no_spans(1);
        auto split = split_lines_at_speaker_changes(std::span(&c.whole, 1), no_spans, c.turns);
        CHECK(texts_of(split) == c.texts);
        CHECK(split.front().start == c.whole.start);
        CHECK(split.back().end == c.whole.end);
        if (c.cut > 0ms)
            CHECK(split.front().end == c.cut);
        for (std::size_t i = 1; i < split.size(); i++) {
            CHECK(split[i].start == split[i - 1].end);
            CHECK(split[i].index == static_cast<int>(i) + 1);
        }
    }
}

TEST_CASE("Times of the recogniser decide which words belong to whom")
{
    // Evenly paced, the cut would come after "are".
    const std::vector<SrtCue> lines = {line(0s, 4s, "Where are you going to now? Home.")};
    const std::vector<TimedSegment> chunks = {{"Where are you going to now?", 0s, 1500ms}, {"Home.", 3s, 4s}};
    auto split = split_lines_at_speaker_changes(lines, align_chunks_to_lines(lines, chunks),
                                                std::vector<SpeakerTurn>{{0, 1.4, "A"}, {2.8, 4, "B"}});
    CHECK(texts_of(split) == std::vector<std::string>{"Where are you going to now?", "Home."});
}

TEST_CASE("A line belongs to the turn that it shares most with, else to the nearest")
{
    const std::vector<SpeakerTurn> turns = {{4, 5.5, "A"}, {5.5, 8, "B"}, {11, 14, "C"}};
    const std::vector<SrtCue> lines = {line(5s, 7s, ""), line(5s, 6s, ""), line(10s, 10800ms, ""),
                                       line(8s, 8500ms, "")};
    CHECK(assign_temporal_speakers(lines, turns) == std::vector<std::string>{"B", "A", "C", "B"});
    CHECK(assign_temporal_speakers(lines, {}) == std::vector<std::string>(4));
}

TEST_CASE("A clear voice corrects the speaker of a line")
{
    // Two voices at right angles. A line that begins at t sounds like A by the share given for t.
    struct Case {
        std::string_view name;
        std::vector<SrtCue> lines;
        std::vector<double> likeness_to_a; // its square; that to B is the rest
        std::vector<std::string> before, after;
    };
    const std::vector<SpeakerTurn> turns = {{0, 10, "A"}, {10, 20, "B"}};
    for (const Case& c : std::vector<Case>{
             {"its turns hardly cover it", {line(9200ms, 11200ms, "")}, {0.01}, {"A"}, {"B"}},
             {"they cover half of it", {line(9s, 11s, "")}, {0.01}, {"A"}, {"A"}},
             {"not clear enough", {line(9200ms, 11200ms, "")}, {0.4}, {"A"}, {"A"}},
             {"short: the next decides",
              {line(9s, 9600ms, ""), line(9800ms, 12s, "")},
              {0.5, 0.05},
              {"A", "B"},
              {"B", "B"}},
             {"short, the next too far: the one before",
              {line(6s, 8900ms, ""), line(9s, 9600ms, ""), line(10100ms, 12s, "")},
              {0.95, 0.5, 0.05},
              {"A", "B", "B"},
              {"A", "A", "B"}},
             {"too short to hear", {line(9s, 9300ms, "")}, {0.01}, {"A"}, {"A"}},
         }) {
        CAPTURE(c.name);
        auto voiceprint = [&](double start, double) -> std::optional<Voiceprint> {
            if (start == 0)
                return Voiceprint{1, 0};
            if (start == 10)
                return Voiceprint{0, 1};
            for (std::size_t i = 0; i < c.lines.size(); i++)
                if (std::chrono::duration<double>(c.lines[i].start).count() == start)
                    return Voiceprint{std::sqrt(static_cast<float>(c.likeness_to_a[i])),
                                      std::sqrt(1 - static_cast<float>(c.likeness_to_a[i]))};
            return {};
        };
        CHECK(refine_segment_speakers(c.lines, turns, c.before, voiceprint) == c.after);
    }
}
