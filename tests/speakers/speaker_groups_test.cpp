#include "speakers/speaker_groups.h"

#include <cmath>

#include <doctest/doctest.h>

namespace {

// Voices in a plane: each second of sound has a direction.
VoiceprintOf voices_at(std::vector<std::pair<double, double>> directions_by_start)
{
    return [=](double start, double) -> std::optional<Voiceprint> {
        for (auto [begin, degrees] : directions_by_start)
            if (begin == start)
                return Voiceprint{std::cos(static_cast<float>(degrees) / 57.29578F),
                                  std::sin(static_cast<float>(degrees) / 57.29578F)};
        return {};
    };
}

std::vector<std::string> labels_of(const std::vector<SpeakerTurn>& turns)
{
    std::vector<std::string> labels;
    for (const SpeakerTurn& turn : turns)
        labels.push_back(turn.speaker);
    return labels;
}

}

TEST_CASE("Alike voices become one speaker")
{
    struct Case {
        double other_seconds, degrees; // of the second voice; the first speaks 20 s at 0 degrees
        std::size_t speakers;
    };
    for (auto [seconds, degrees, speakers] : {
             Case{12, 62, 1}, // cos 0.47: both are well known, 0.45 is enough
             Case{12, 64, 2}, // cos 0.44
             Case{5, 69, 1},  // cos 0.36: with little speech 0.35 is
             Case{5, 70, 2},
         }) {
        CAPTURE(degrees);
        const std::vector<SpeakerTurn> turns = {{0, 20, "SPEAKER_01"}, {20, 20 + seconds, "SPEAKER_00"}};
        auto grouped = regroup_speakers(turns, voices_at({{0, 0}, {20, degrees}}));
        CHECK(count_speakers(grouped) == speakers);
        CHECK(grouped[0].speaker == "SPEAKER_00"); // who speaks most
    }
}

TEST_CASE("Twenty voices stay twenty speakers, however often each speaks")
{
    std::vector<SpeakerTurn> turns;
    for (int i = 0; i < 100; i++) // the diarization hears two voices in each
        turns.push_back({i * 5.0, i * 5.0 + 5, speaker_label(i % 40)});
    auto grouped = regroup_speakers(turns, [](double start, double) {
        Voiceprint voice(20);
        voice[static_cast<std::size_t>(start / 5) % 20] = 1;
        return std::optional(voice);
    });
    CHECK(count_speakers(grouped) == 20);
    CHECK(grouped[3].speaker == grouped[63].speaker);
}

TEST_CASE("As many speakers as the user says, however alike they are")
{
    // Two halves of a film, each with its own labels.
    const std::vector<SpeakerTurn> turns = {
        {0, 20, "SPEAKER_00"}, {20, 30, "SPEAKER_01"}, {30, 45, "SPEAKER_02"}, {45, 60, "SPEAKER_03"}};
    const VoiceprintOf voices = voices_at({{0, 0}, {20, 30}, {30, 31}, {45, 100}});
    CHECK(count_speakers(regroup_speakers(turns, voices)) == 2);
    CHECK(labels_of(regroup_speakers(turns, voices, 3)) ==
          std::vector<std::string>{"SPEAKER_01", "SPEAKER_00", "SPEAKER_00", "SPEAKER_02"});
}

TEST_CASE("Turns too short to know their voice follow the nearest; the mistaken label is put right")
{
    const std::vector<SpeakerTurn> turns = {{0, 10, "SPEAKER_00"},    {10, 40, "SPEAKER_01"},
                                            {40, 40.5, "SPEAKER_02"}, {41, 45, "SPEAKER_00"},
                                            {46, 49, "SPEAKER_01"},   {50, 50.05, "SPEAKER_01"}};
    auto grouped = regroup_speakers(turns, voices_at({{0, 0}, {10, 170}, {40, 5}, {41, 0}, {46, 2}}));
    CHECK(labels_of(grouped) == std::vector<std::string>{"SPEAKER_01", "SPEAKER_00", "SPEAKER_01",
                                                         "SPEAKER_01", "SPEAKER_01", "SPEAKER_01"});
    CHECK(grouped[2].end == 40.5);
}

TEST_CASE("Without voices to compare, who says next to nothing joins another")
{
    const VoiceprintOf unknown = [](double, double) { return std::nullopt; };
    const std::vector<SpeakerTurn> turns = {
        {0, 60, "SPEAKER_00"}, {50, 80, "SPEAKER_01"}, {70, 74, "SPEAKER_02"}, {90, 92, "SPEAKER_03"}};
    CHECK(labels_of(regroup_speakers(turns, unknown)) ==
          std::vector<std::string>{"SPEAKER_00", "SPEAKER_01", "SPEAKER_01", "SPEAKER_00"});
    CHECK(regroup_speakers({}, unknown).empty());
}
