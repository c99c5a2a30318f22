#include "voices/synthesis.h"

#include <thread>

#include <doctest/doctest.h>

#include "base/error_text.h"
#include "base/json.h"
#include "base/log.h"
#include "media/wav.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"
#include "tone_engine.h"

using namespace std::chrono_literals;

namespace {

struct Project {
    Project()
    {
        TONES = {};
        fs::create_directories(folder / "srt");
        fs::create_directories(folder / "voice");
        REQUIRE(write_wav(folder / "voice/vocals.wav", {}, 24000));
    }
    void write(std::vector<SrtCue> cues)
    {
        for (std::size_t i = 0; i < cues.size(); ++i)
            cues[i].index = static_cast<int>(i + 1);
        REQUIRE(write_srt_file(request.subtitles, cues));
    }
    Result<SynthesisOutcome> synthesize() { return synthesize_srt(engine, request); }

    TemporaryFolder folder;
    SpeechEngine engine{tone_rules()};
    SynthesisRequest request{.subtitles = folder / "srt/target.srt",
                             .output = folder / "voice/target.wav",
                             .model_folder = "/models/tones",
                             .clip_folder = folder / "voice/clips"};
};

// Where sound begins after silence, in seconds.
std::vector<double> beginnings(const fs::path& wav)
{
    Result<WavSamples> track = read_wav_samples(wav);
    REQUIRE(track);
    std::vector<double> times;
    std::size_t last_sound = 0;
    for (std::size_t i = 0; i < track->samples.size(); ++i)
        if (std::abs(track->samples[i]) > 50) {
            if (times.empty() || i - last_sound > 240)
                times.push_back(static_cast<double>(i) / 24000);
            last_sound = i;
        }
    return times;
}

}

TEST_CASE("each line begins where its voice begins in the film")
{
    Project project;
    project.write({{.start = 1s, .end = 3s, .text = "<i>ten</i>\nletters"},
                   {.start = 4s, .end = 5s, .text = "..."},
                   {.start = 6001ms, .end = 8s, .text = "second line"},
                   {.start = 9s, .end = 11s, .text = "with an onset"}});
    project.request.rooms = find_line_rooms(*read_srt_file(project.request.subtitles), {{4, 0.5}}, 12);
    std::vector<int> progress;
    project.request.progress = [&](int percent) { progress.push_back(percent); };

    Result<SynthesisOutcome> outcome = project.synthesize();
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(TONES.texts == std::vector<std::string>{"ten letters", "second line", "with an onset"});
    CHECK(TONES.seeds == std::vector<std::uint64_t>{7919 + 42, 3 * 7919 + 42, 4 * 7919 + 42});
    std::vector<double> begin = beginnings(outcome->audio_path);
    REQUIRE(begin.size() == 3);
    CHECK(begin[0] == doctest::Approx(1).epsilon(0.005));
    CHECK(begin[1] == doctest::Approx(6.001).epsilon(0.002));
    CHECK(begin[2] == doctest::Approx(9.5).epsilon(0.002));
    REQUIRE(outcome->dropped_cues.size() == 1);
    CHECK(outcome->dropped_cues[0].index == 2);
    CHECK(outcome->dropped_cues[0].reason == "empty text");

    CHECK(outcome->adjusted_srt_path == project.folder / "srt/target_adjusted.srt");
    const std::string adjusted = read_file(*outcome->adjusted_srt_path).value_or("");
    CHECK(adjusted.starts_with("1\n00:00:01,000 --> 00:00:01,6"));
    CHECK(adjusted.find("<i>ten</i>\nletters\n\n3\n00:00:06,001 --> ") != adjusted.npos);
    Result<Json> rows = read_json_file(project.folder / "voice/clips/clips_metadata.json");
    REQUIRE(rows);
    CHECK(rows->size() == 3);
    CHECK(json_text((*rows)["4"]) ==
          R"({"attempts":1,"effective_duration":1.5,"final_duration":0.78,"index":4,"natural_speech":0.78,)"
          R"("original_duration":1.5,"raw_duration":0.78,"seed":31718,"speed":1.0,"wsola":"none"})");
    CHECK(progress == std::vector{2, 10, 42, 47, 66, 92, 96, 100});
}

TEST_CASE("what was spoken once is not spoken again, and sounds the same")
{
    Project project;
    std::vector<SrtCue> cues = {{.start = 1s, .end = 3s, .text = "stays"},
                                {.start = 4s, .end = 5s, .text = "much too long for its second"},
                                {.start = 6s, .end = 8s, .text = "goes"}};
    project.write(cues);
    auto speak = [&] {
        SpokenClips spoken(project.folder.path());
        project.request.spoken = &spoken;
        TONES.texts.clear();
        REQUIRE(project.synthesize());
        spoken.forget_others();
        return read_file(project.request.output).value() +
               read_file(project.folder / "voice/clips/clips_metadata.json").value();
    };
    const std::string first = speak();
    CHECK(TONES.texts.size() == 3);
    CHECK(speak() == first);
    project.request.rooms = find_line_rooms(*read_srt_file(project.request.subtitles), {{1, 0.2}});
    speak(); // also where the editor had spoken a line, which does not know when its voice begins
    CHECK(TONES.texts.empty());
    project.request.rooms.clear();

    cues[2].text = "new"; // the wording
    cues[0].end = 2500ms; // the time that the speech should fill
    project.write(cues);
    speak();
    CHECK(TONES.texts == std::vector<std::string>{"stays", "new"});
    CHECK(folder_entries(project.folder / "voice/spoken").size() == 3 * 2);
    REQUIRE(write_wav(project.folder / "voice/vocals.wav", std::vector<std::int16_t>(9), 24000)); // the voice
    speak();
    CHECK(TONES.texts.size() == 3);
}

TEST_CASE("one line alone is neither paced nor joined")
{
    Project project;
    project.write({{.start = 0s, .end = 1s, .text = "one"},
                   {.start = 1s, .end = 2s, .text = "much too long for its second"}});
    REQUIRE(project.synthesize());
    fs::remove(project.request.output);
    project.request.only_cue = 2;
    Result<SynthesisOutcome> outcome = project.synthesize();
    REQUIRE(outcome);
    CHECK(outcome->audio_path == project.folder / "voice/clips/clip_0002.wav");
    CHECK(wav_duration_secs(outcome->audio_path) == doctest::Approx(1.68));
    CHECK_FALSE(outcome->adjusted_srt_path);
    CHECK_FALSE(path_exists(project.request.output));
    CHECK(read_json_file(project.folder / "voice/clips/clips_metadata.json")->size() == 2);
    CHECK(TONES.loaded == 1); // the model stays for the next call

    project.request.only_cue = 9;
    CHECK(project.synthesize().error() == "Single segment synthesis failed: every cue was voiced");
}

TEST_CASE("attempts: the first good one, else the best that may be used")
{
    struct Case {
        std::vector<double> lengths; // seconds of the three attempts; 0: silence, below: an error
        double delivered;            // 0: none
        std::string reason;
    };
    for (const Case& test : {
             Case{{1}, 1, ""},
             Case{{0, 0.5, 1}, 1, ""},
             Case{{0.5, 0.8, 0.7}, 0.8, ""},
             Case{{9, 0, 9}, 0, "synthesis failed: too_long"},
             Case{{0, 0, 0}, 0, "synthesis failed: no sound"},
             Case{{0.5, -1}, 0, "synthesis failed: broken"},
         }) {
        CAPTURE(test.lengths);
        Project project;
        project.write({{.start = 0s, .end = 2s, .text = "text"}, {.start = 3s, .end = 5s, .text = "other"}});
        project.engine.rules.judge = [](const Attempt& attempt) -> Verdict {
            if (attempt.spoken > 2)
                return {"too_long", 0};
            return attempt.spoken < 1 ? Verdict{"too_short", attempt.spoken} : Verdict{};
        };
        project.request.only_cue = 1;
        TONES.speak = [&](const SpeechTask& task) -> Result<Speech> {
            double seconds = test.lengths.at((task.seed - 7919 - 42) / 1000);
            if (seconds < 0)
                return failure("broken");
            return Speech{.samples = tone(seconds)};
        };
        Result<SynthesisOutcome> outcome = project.synthesize();
        CHECK(outcome.has_value() == (test.delivered > 0));
        if (outcome)
            CHECK(wav_duration_secs(outcome->audio_path) == doctest::Approx(test.delivered));
        else
            CHECK(outcome.error() ==
                  "Single segment synthesis failed: 1 cue(s) not voiced [1]: cue 1: " + test.reason);
    }
}

TEST_CASE("a long line is spoken in pieces, and one of them may be lost")
{
    Project project;
    const std::string a(79, 'a'), b(79, 'b'), c(79, 'c');
    project.write({{.start = 0s, .end = 20s, .text = a + ". " + b + ". " + c + "."}});
    TONES.speak = [&](const SpeechTask& task) -> Result<Speech> {
        CHECK(task.seconds == doctest::Approx((20 - 2 * 0.3) / 3));
        if (task.text.starts_with("b"))
            return failure("broken");
        return Speech{.samples = tone(1),
                      .end = task.text.starts_with("c") ? SpeechEnd::CutOff : SpeechEnd::Spoken};
    };
    Result<SynthesisOutcome> outcome = project.synthesize();
    REQUIRE(outcome);
    CHECK(wav_duration_secs(outcome->audio_path) == doctest::Approx(2.3));
    REQUIRE(outcome->dropped_cues.size() == 1);
    CHECK(outcome->dropped_cues[0].reason.starts_with(
        "2 of its chunks failed: chunk 1 failed: broken; chunk 2 "));
}

TEST_CASE("a line that the model cannot speak to its end is spoken in halves")
{
    Project project;
    project.write({{.start = 0s,
                    .end = 20s,
                    .text = "Nobody had told them that the long way round the lake was shut."}});
    TONES.speak = [&](const SpeechTask& task) -> Result<Speech> {
        return Speech{.samples = tone(1),
                      .end = task.text.size() > 40 ? SpeechEnd::CutOff : SpeechEnd::Spoken};
    };
    Result<SynthesisOutcome> outcome = project.synthesize();
    REQUIRE(outcome);
    CHECK(outcome->dropped_cues.empty());
    CHECK(TONES.texts.at(1) == "Nobody had told them that the");
    CHECK(TONES.texts.at(2) == "long way round the lake was shut.");
    CHECK(wav_duration_secs(outcome->audio_path) == doctest::Approx(2.3));
}

TEST_CASE("a synthesis that is cancelled, and one that leaves nothing")
{
    Project project;
    project.write({{.start = 0s, .end = 1s, .text = "one"}, {.start = 1s, .end = 2s, .text = "two"}});
    std::stop_source stop;
    project.request.stop = stop.get_token();
    project.request.clip_folder.reset();
    TONES.speak = [&](const SpeechTask&) -> Result<Speech> {
        CHECK(path_exists(project.folder / "voice/_tones_tmp"));
        stop.request_stop();
        return failure("whatever the engine says then");
    };
    CHECK(project.synthesize().error() == user_cancelled_error());
    CHECK(TONES.texts.size() == 1);
    CHECK_FALSE(path_exists(project.folder / "voice/_tones_tmp"));
    CHECK_FALSE(path_exists(project.request.output));

    // One that waits for its turn gives up too.
    Result<MarkedLock::Holder> other = project.engine.cache.synthesis().hold();
    CHECK(project.synthesize().error() == user_cancelled_error());
}

TEST_CASE("references, models and locks")
{
    Project project;
    project.write({{.start = 0s, .end = 1s, .text = "one"}});
    project.engine.rules.needs_reference = "a voice is needed";
    fs::remove(project.folder / "voice/vocals.wav");
    CHECK(project.synthesize().error() == "a voice is needed");
    REQUIRE(write_wav(project.folder / "voice/original.wav", {}, 24000));
    REQUIRE(project.synthesize());

    project.request.model_folder = "/models//tones/";
    REQUIRE(project.synthesize());
    CHECK(TONES.loaded == 1);
    REQUIRE(release_engine(project.engine));
    REQUIRE(preload_engine(project.engine, "/models/tones"));
    CHECK(TONES.loaded == 2);

    try {
        Result<MarkedLock::Holder> holder = project.engine.cache.synthesis().hold();
        throw 1;
    } catch (int) {
    }
    REQUIRE(project.synthesize());
    CHECK(TONES.loaded == 3); // the model may have been broken
}

TEST_CASE("an engine released in the middle of a line speaks on")
{
    Project project;
    project.engine.rules.release_waits = false;
    project.write({{.start = 0s, .end = 1s, .text = "one"}, {.start = 1s, .end = 2s, .text = "two"}});
    TONES.speak = [&](const SpeechTask&) -> Result<Speech> {
        REQUIRE(release_engine(project.engine));
        return Speech{.samples = tone(0.5)};
    };
    Result<SynthesisOutcome> outcome = project.synthesize();
    REQUIRE(outcome);
    CHECK(outcome->dropped_cues.empty());
}
