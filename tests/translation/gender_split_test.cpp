#include "translation/gender_split.h"

#include <cmath>

#include <doctest/doctest.h>

#include "base/files.h"
#include "media/wav.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

std::string summary(const std::vector<SrtCue>& cues)
{
    std::string text;
    for (const SrtCue& cue : cues)
        text += fmt::format("{}{} {}-{} {}", text.empty() ? "" : "; ", cue.index, cue.start / 1.0s,
                            cue.end / 1.0s, cue.text);
    return text;
}

}

TEST_CASE("A line is cut between sentences or words, with its closing marks")
{
    struct Case {
        const char* text;
        double share; // spoken by the first voice
        const char* parts;
    };
    for (auto [text, share, parts] : {
             Case{"Is it you? Yes it is me, of course", 0.5, "Is it you?|Yes it is me, of course"},
             Case{"He said \"Go!\" and then went home", 0.5, "He said \"Go!\"|and then went home"},
             Case{"one two three four", 0.5, "one two|three four"},
             Case{"No! I never said that I would sell the house to your brother", 0.8,
                  "No! I never said that I would sell the house to|your brother"},
             Case{"你好，世界和平万岁啊", 0.4, "你好，|世界和平万岁啊"},
             Case{"他说：“走吧！”然后他回家了", 0.5, "他说：“走吧！”|然后他回家了"},
             Case{"안녕하세요 여러분 반갑습니다 모두", 0.5, "안녕하세요 여러분|반갑습니다 모두"},
             Case{"Yes", 0.5, "Yes"},
             Case{"♪ Yes", 0.5, "♪ Yes"},
         }) {
        CAPTURE(text);
        SrtCue cue{7, 10s, 20s, text, {}};
        auto split =
            gender_split_subtitles(cue, {0, {10 + share * 10}, {Gender::Female, Gender::Male}, "SPEAKER_01"});
        std::string found;
        for (const SrtCue& part : split)
            found += (found.empty() ? "" : "|") + part.text;
        CHECK(found == parts);
    }
}

TEST_CASE("Split lines find back together, also in a film of thousands")
{
    TemporaryFolder project;
    fs::create_directory(project / "srt");
    std::vector<SrtCue> lines;
    for (int i = 1; i <= 2500; i++)
        lines.push_back({i, i * 10s, i * 10s + 8s, fmt::format("Question {}? Answer {}", i, i), {}});
    PresplitPlan plan{1200, {12014.0}, {Gender::Female, Gender::Male}, "SPEAKER_00"};
    std::vector<SrtCue> parts = gender_split_subtitles(lines[1200], plan);
    CHECK(summary(parts) == "1201000 12010-12014 Question 1201?; 1201001 12014-12018 Answer 1201");
    CHECK(parts[1].speaker == "SPEAKER_00__MALE");

    std::vector<SrtCue> split = lines;
    split.erase(split.begin() + 1200);
    split.insert(split.begin() + 1200, parts.begin(), parts.end());
    REQUIRE(write_srt_file(project / "srt/original.srt", split));
    REQUIRE(write_file(gender_split_map_path(project.path()),
                       json_text(Json{gender_split_entry(lines[1200], plan, parts, split.size())})));

    auto read = read_srt_file(project / "srt/original.srt").value();
    auto merged = [&] {
        return merge_presplit_children(read, read_cue_origins(project.path(), read.size()).value());
    };
    CHECK(summary(merged()) == summary(lines));
    fs::remove(gender_split_map_path(project.path()));
    CHECK(merged().size() == 2501);
}

TEST_CASE("A long line is shared where the turn goes to a voice of the other gender")
{
    // A high voice, a low one, and a high one for less than a second.
    TemporaryFolder folder;
    std::vector<std::int16_t> samples;
    auto hum = [&](double seconds, double pitch) {
        for (int i = 0; i < seconds * 16000; i++)
            samples.push_back(
                static_cast<std::int16_t>(16000 * std::sin(2 * 3.14159265 * pitch * i / 16000)));
    };
    hum(3, 220);
    hum(3, 110);
    hum(0.8, 220);
    REQUIRE(write_wav(folder / "voices.wav", samples, 16000));
    SpeakerAnalysis speakers{
        .turns = {{0, 3, "SPEAKER_00"}, {3, 6, "SPEAKER_01"}, {6, 6.8, "SPEAKER_00"}},
        .segment_speakers = {{"2", "SPEAKER_00"}},
    };
    std::vector<SrtCue> cues = {{1, 0s, 3900ms, "too short", {}}, {2, 0s, 6800ms, "Who? Me", {}}};
    auto plans = detect_gender_for_presplit(cues, speakers, folder / "voices.wav", {});
    REQUIRE(plans.size() == 1);
    CHECK(plans[0].position == 1);
    CHECK(plans[0].speaker == "SPEAKER_00");
    CHECK(plans[0].split_times == std::vector<double>{3});
    CHECK(plans[0].genders == std::vector{Gender::Female, Gender::Male});
    CHECK(detect_gender_for_presplit(cues, speakers, folder / "none.wav", {}).empty());
}
