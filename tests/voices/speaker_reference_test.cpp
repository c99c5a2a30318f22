#include "voices/speaker_reference.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "media/wav.h"
#include "settings/config.h"
#include "support/media_files.h"
#include "support/temporary_folder.h"
#include "voices/synthesis_outcome.h"

TEST_CASE("a speaker's own voice is cut out of the film")
{
    TemporaryFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    reload_app_config();
    // Half a minute that is loud from the tenth second on.
    const fs::path film =
        make_media(home / "film.wav", "-f lavfi -i sine=440:d=30 -af volume=0:enable='lt(t,10)' "
                                      "-ar 48000 -ac 2");
    fs::create_directory(home / "project");
    SpeakerVoiceRequest request{.project_folder = home / "project",
                                .speaker = "B",
                                .file_name = "B",
                                .source_audio = film,
                                .speech = {{0, 1}, {11, 12}},
                                .language = "en",
                                .clone = false};
    Result<std::optional<SpeakerVoice>> voice = run_voice_clone_step(request, {});
    REQUIRE(voice);
    CHECK_FALSE(*voice); // the library of roles is empty
    Result<WavSamples> recording = read_wav_samples(home / "project/voice/speakers/B.wav");
    REQUIRE(recording);
    CHECK(recording->sample_rate == 44100);
    CHECK(recording->samples.size() == 88200);
    CHECK(recording->samples[40000] == 0);
    CHECK(std::ranges::max(recording->samples) == doctest::Approx(0.707 * 32767).epsilon(0.01));

    const std::vector<SoundSpan> speech = std::exchange(request.speech, {});
    for (auto [part, seconds] : {std::pair{SoundSpan{12, 29}, 15.0}, {{13, 13.9}, 0.0}, {{2, 8}, 0.0}}) {
        request.speech = {part}; // much, too little, and none that can be heard
        request.file_name = "X";
        REQUIRE(run_voice_clone_step(request, {}));
        CHECK(wav_duration_secs(home / "project/voice/speakers/X.wav").value_or(0) ==
              doctest::Approx(seconds));
        fs::remove(home / "project/voice/speakers/X.wav");
    }

    const fs::path roles = home / "lumastra/assets/system_roles/en";
    fs::create_directories(roles);
    REQUIRE(write_file(roles / "metadata.json",
                       R"({"roles": [{"id": "anna", "name": "Anna", "gender": "female"}]})"));
    REQUIRE(write_file(roles / "anna.wav", "x"));
    request.speech = speech;
    voice = run_voice_clone_step(request, {});
    REQUIRE(voice);
    REQUIRE(*voice);
    CHECK((*voice)->voice == "en-anna");
    CHECK((*voice)->reference == roles / "anna.wav");
}

TEST_CASE("speakers with alike names get files of their own")
{
    CHECK(speaker_file_names(std::vector<std::string>{"SPEAKER_00", "A/B", "A_B", "..", "Łukasz 1"}) ==
          std::vector<std::string>{"SPEAKER_00", "A_B", "A_B_2", "__", "Łukasz_1"});
}

TEST_CASE("one speaker's progress is part of the whole")
{
    int shown = 0;
    auto show = [&](int percent) { shown = percent; };
    speaker_progress(show, 1, 3)(50);
    CHECK(shown == 50);
    speaker_progress(show, 3, 4)(100);
    CHECK(shown == 100);
    CHECK_FALSE(speaker_progress({}, 0, 0));
}
