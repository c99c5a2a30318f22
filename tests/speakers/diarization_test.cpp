#include "speakers/diarization_native.h"

#include <cmath>
#include <map>
#include <set>

#include "base/error_text.h"
#include "speakers/speaker_groups.h"
#include "speakers/voices.h"
#include "support/temporary_folder.h"

namespace {

constexpr const char* LONG_TEXT = "The boat leaves at nine, so we should be at the harbour by eight.";
constexpr const char* OTHER_TEXT =
    "Did you remember the keys? I thought that you had taken them this morning.";

class Studio
{
public:
    Studio() { make_model("speakers/make_speaker_models.py", {m_folder.path()}); }

    Scene play(const std::vector<Actor>& actors)
    {
        Scene scene;
        for (std::size_t i = 0; i < actors.size(); i++)
            scene.add(actors[i], speak(actors[i], i % 2 ? OTHER_TEXT : LONG_TEXT, m_folder.path()), 0.4);
        return scene;
    }
    DiarizationRequest request(const Scene& scene, std::optional<int> speakers = {})
    {
        scene.write(m_folder / "film.wav");
        return {m_folder / "film.wav", m_folder / "sherpa-onnx-pyannote-segmentation-3.0/segmentation.onnx",
                m_folder / "3dspeaker-eres2net-onnx/speaker_embedding.onnx", speakers};
    }
    Result<DiarizationOutput> analyse(const Scene& scene, std::optional<int> speakers = {})
    {
        return run_speaker_diarization(request(scene, speakers), [](int, std::string_view) {}, {});
    }

private:
    TemporaryFolder m_folder;
};

// Each true turn is found under a label that no other actor has.
void check_turns(const std::vector<SpeakerTurn>& found, const std::vector<SpeakerTurn>& truth)
{
    std::map<std::string, std::set<std::string>> actors_of_labels;
    for (const SpeakerTurn& turn : truth) {
        std::map<std::string, double> seconds;
        for (const SpeakerTurn& other : found)
            seconds[other.speaker] +=
                std::max(0.0, std::min(turn.end, other.end) - std::max(turn.start, other.start));
        auto most = std::ranges::max_element(seconds, {}, [](const auto& entry) { return entry.second; });
        REQUIRE(most != seconds.end());
        CHECK(most->second > 0.85 * (turn.end - turn.start));
        actors_of_labels[most->first].insert(turn.speaker);
    }
    for (const auto& [label, actors] : actors_of_labels)
        CHECK(actors.size() == 1);
}

}

TEST_CASE("Who speaks when, in films of which it is known")
{
    Studio studio;
    using enum Actor;
    Scene scene = studio.play({Man, Woman, Child, Man, Woman, Child});
    SUBCASE("in a quiet room") {}
    SUBCASE("with music below")
    {
        for (std::size_t i = 0; i < scene.samples.size(); i++)
            for (float tone : {880.0F, 1108.73F, 1318.51F})
                scene.samples[i] += 0.004F * std::sin(tone * 6.2831853F * static_cast<float>(i) / 16000);
    }
    const DiarizationOutput output = studio.analyse(scene).value();
    check_turns(output.turns, scene.turns);
    CHECK(count_speakers(output.turns) == 3);
    CHECK(studio.analyse(scene).value().turns == output.turns); // the same from run to run
    CHECK(output.samples.size() == scene.samples.size());
}

TEST_CASE("A number of speakers that the user gives")
{
    Studio studio;
    using enum Actor;
    const Scene scene = studio.play({Man, Woman, Man, Child});
    CHECK(count_speakers(studio.analyse(scene, 2).value().turns) == 2);
    CHECK(count_speakers(studio.analyse(scene, 3).value().turns) == 3);
    CHECK(count_speakers(studio.analyse(scene, 20).value().turns) == 3); // there are no more
    CHECK(count_speakers(studio.analyse(studio.play({Woman, Woman, Woman})).value().turns) == 1);
}

TEST_CASE("Films without speech, without sound, and what is no film")
{
    Studio studio;
    CHECK(studio.analyse({std::vector<float>(16000 * 15), {}}).value().turns.empty());
    CHECK(studio.analyse({std::vector<float>(100), {}}).value().turns.empty());
    CHECK(studio.analyse({}).error().contains("Audio is empty or unreadable: "));

    DiarizationRequest request = studio.request({std::vector<float>(16000), {}});
    request.segmentation_model = "/none.onnx";
    CHECK(run_speaker_diarization(request, [](int, std::string_view) {}, {}).error() ==
          "Speaker diarization failed: Segmentation model not found: /none.onnx");
}

TEST_CASE("Cancelling ends the analysis while it runs")
{
    Studio studio;
    const Scene scene = studio.play({Actor::Man, Actor::Woman, Actor::Man});
    std::stop_source stop;
    int last = 0;
    auto output = run_speaker_diarization(
        studio.request(scene),
        [&](int percent, std::string_view) {
            last = percent;
            if (percent > 30)
                stop.request_stop();
        },
        stop.get_token());
    REQUIRE(!output);
    CHECK(output.error() == user_cancelled_error());
    CHECK(last < 60);
}
