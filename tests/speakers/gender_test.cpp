#include "speakers/gender_native.h"

#include <cmath>
#include <numbers>

#include "speakers/voices.h"
#include "support/temporary_folder.h"

namespace {

std::vector<float> sine(double frequency, double seconds, float loudness = 0.5F)
{
    std::vector<float> samples(static_cast<std::size_t>(seconds * 16000));
    for (std::size_t i = 0; i < samples.size(); i++)
        samples[i] =
            loudness *
            static_cast<float>(std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i) / 16000));
    return samples;
}

}

TEST_CASE("The pitch tells the gender")
{
    struct Case {
        double frequency, seconds;
        float loudness;
        Gender gender;
        double median; // the search reads a little high
    };
    for (auto [frequency, seconds, loudness, gender, median] : {
             Case{200, 1, 0.5F, Gender::Female, 16000.0 / 76},
             Case{120, 1, 0.5F, Gender::Male, 16000.0 / 127},
             Case{120, 30, 0.5F, Gender::Male, 16000.0 / 127},
             Case{120, 0.14, 0.5F, Gender::Male, 16000.0 / 127}, // five frames
             Case{120, 0.13, 0.5F, Gender::Unknown, 0},
             Case{120, 0.05, 0.5F, Gender::Unknown, 0},
             Case{120, 1, 0.001F, Gender::Unknown, 0},
             Case{120, 0, 0.5F, Gender::Unknown, 0},
         }) {
        CAPTURE(frequency);
        CAPTURE(seconds);
        GenderEstimate estimate = estimate_gender(sine(frequency, seconds, loudness), 16000, "tone");
        CHECK(estimate.gender == gender);
        CHECK(estimate.median_f0.value_or(0) == doctest::Approx(median).epsilon(0.01));
    }
}

TEST_CASE("Spans of a file, one answer each")
{
    TemporaryFolder folder;
    std::vector<std::int16_t> samples;
    for (double frequency : {110.0, 220.0})
        for (float sample : sine(frequency, 2))
            samples.push_back(to_sample16(sample));
    const fs::path file = folder / "two.wav";
    REQUIRE(write_wav(file, samples, 16000));

    const std::vector<SoundSpan> spans = {{2.1, 99}, {-3, 1.9}, {1, 1}, {3, 2}, {50, 60}, {1, 1.05}};
    const std::vector<GenderEstimate> estimates = detect_segment_genders(file, spans).value();
    std::vector<Gender> genders;
    for (const GenderEstimate& estimate : estimates)
        genders.push_back(estimate.gender);
    CHECK(genders == std::vector{Gender::Female, Gender::Male, Gender::Unknown, Gender::Unknown,
                                 Gender::Unknown, Gender::Unknown});

    CHECK(detect_segment_genders(folder / "none.wav", spans).value().size() == spans.size());
    std::stop_source stopped;
    stopped.request_stop();
    CHECK(detect_gender_per_segment(load_gender_audio(file).value(), spans, stopped.get_token())[0].gender ==
          Gender::Unknown);
    CHECK(detect_file_gender(folder / "none.wav").value().gender == Gender::Unknown);
    REQUIRE(write_file(folder / "text.wav", "no sound"));
    CHECK(!detect_file_gender(folder / "text.wav"));
}

TEST_CASE("Voices of two speech synthesisers")
{
    TemporaryFolder folder;
    constexpr const char* TEXT = "The boat leaves at nine, so we should be at the harbour by eight.";
    const std::string file = folder / "voice.wav";
    struct Voice {
        std::vector<std::string> command;
        Gender gender;
    };
    for (const auto& [command, gender] : std::vector<Voice>{
             {{"espeak-ng", "-v", "en+f3", "-w", file, TEXT}, Gender::Female},
             {{"espeak-ng", "-v", "en+m3", "-w", file, TEXT}, Gender::Male},
             {{"flite", "-voice", "slt", "-o", file, "-t", TEXT}, Gender::Female},
             {{"flite", "-voice", "rms", "-o", file, "-t", TEXT}, Gender::Male},
         }) {
        CAPTURE(command[2]);
        run(command);
        CHECK(detect_file_gender(file).value().gender == gender);
    }
}
