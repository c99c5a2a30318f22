#include "subtitles/cue_pairing.h"

#include <doctest/doctest.h>

using namespace std::chrono_literals;

namespace {

// "0-2 2-4": by seconds.
std::vector<SrtCue> cues(std::string_view times)
{
    std::vector<SrtCue> list;
    int start = 0, end = 0;
    for (int read = 0; std::sscanf(times.data(), "%d-%d %n", &start, &end, &read) == 2;
         times.remove_prefix(read))
        list.push_back({static_cast<int>(list.size()) + 1, start * 1s, end * 1s, "", {}});
    return list;
}

std::string pairs(const std::vector<SrtCue>& source, const std::vector<SrtCue>& target)
{
    std::string text;
    for (auto line : pair_cues(source, target))
        text += line ? fmt::format("{} ", *line + 1) : "- ";
    return text;
}

}

TEST_CASE("Each translated line finds the line that it translates")
{
    struct Case {
        const char* source;
        const char* target;
        const char* pairs; // for each target cue its source cue
    };
    for (auto [source, target, expected] : {
             Case{"0-2 2-4 4-6 ", "0-2 2-4 4-6 ", "1 2 3 "},
             Case{"0-2 2-4 4-6 6-8 ", "0-2 2-6 6-8 ", "1 2 4 "},   // 2 and 3 became one translation
             Case{"0-2 2-4 4-8 ", "0-2 2-8 ", "1 2 "},             // however long the second is
             Case{"0-2 2-6 6-8 ", "0-2 2-4 4-6 6-8 ", "1 2 - 3 "}, // the line goes on
             Case{"0-2 4-6 ", "0-2 2-4 4-6 ", "1 - 2 "},           // touching is no overlap
             Case{"0-2 2-4 ", "50-52 52-54 ", "1 2 "},             // another film's times: by place
             Case{"", "0-2 ", "- "},
         }) {
        CAPTURE(source);
        CAPTURE(target);
        CHECK(pairs(cues(source), cues(target)) == expected);
    }
}

TEST_CASE("A whole film's lines are paired, also where it was translated shorter or moved")
{
    std::vector<SrtCue> source, merged, half_merged, moved;
    for (int i = 0; i < 1620; ++i) {
        source.push_back({i + 1, i * 2s, i * 2s + 2s, "", {}});
        moved.push_back({i + 1, i * 2s + 90s, i * 2s + 92s, "", {}});
        if (i % 2 == 0)
            merged.push_back({i / 2 + 1, i * 2s, i * 2s + 4s, "", {}});
        if (i < 200 && i % 2 == 0)
            half_merged.push_back(merged.back());
        else if (i >= 200 && i < 400)
            half_merged.push_back(source.back());
    }
    auto lines = pair_cues(source, merged);
    for (std::size_t i = 0; i < merged.size(); ++i)
        REQUIRE(lines[i] == 2 * i);
    CHECK(pair_cues(std::span(source).first(400), half_merged).back() == 399);
    lines = pair_cues(source, moved);
    for (std::size_t i = 0; i < moved.size(); ++i)
        REQUIRE(lines[i] == i);
}
