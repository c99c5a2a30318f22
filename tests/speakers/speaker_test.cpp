#include "speakers/speaker.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/temporary_folder.h"

TEST_CASE("What is saved of the speakers is read again")
{
    TemporaryFolder project;
    CHECK(!load_speaker_analysis(project.path()).value());
    fs::create_directories(project / "srt");
    SpeakerAnalysis analysis{"models",
                             "2026-01-02T03:04:05+01:00",
                             "/a.wav",
                             {{0.5, 2, "SPEAKER_00"}, {2, 12.345, "SPEAKER_01"}},
                             {{"2", "SPEAKER_00"}, {"10", "SPEAKER_01"}}};
    REQUIRE(save_speaker_analysis(project.path(), analysis));
    CHECK(read_file(speaker_analysis_path(project.path())).value() == R"({
  "analyzed_at": "2026-01-02T03:04:05+01:00",
  "model": "models",
  "segment_speakers": {
    "10": "SPEAKER_01",
    "2": "SPEAKER_00"
  },
  "source_audio": "/a.wav",
  "turns": [
    {
      "end": 2.0,
      "speaker": "SPEAKER_00",
      "start": 0.5
    },
    {
      "end": 12.345,
      "speaker": "SPEAKER_01",
      "start": 2.0
    }
  ]
})");
    SpeakerAnalysis read = load_speaker_analysis(project.path()).value().value();
    CHECK(read.turns == analysis.turns);
    CHECK(read.speaker_of(10) == "SPEAKER_01");
    CHECK(read.speaker_of(3).empty());
}

TEST_CASE("Speaker files of other hands")
{
    TemporaryFolder project;
    fs::create_directories(project / "srt");
    struct Case {
        std::string_view text;
        std::string_view error; // empty: it is read
    };
    for (auto [text, error] : {
             Case{"{}", ""},
             Case{R"({"turns": [{"start": 3, "end": 4.5, "speaker": "A", "more": 1}], "other": null} )", ""},
             Case{R"({"turns": [{"start": 3, "speaker": "A"}]})", "missing field `end`"},
             Case{R"({"turns": null})", "null"},
             Case{R"({"model": "a", "model": "b"})", "duplicate field `model`"},
             Case{R"({"segment_speakers": {"1": 2}})", "integer `2`"},
             Case{"{} x", "parse error"},
         }) {
        CAPTURE(text);
        REQUIRE(write_file(project / "srt/speakers.json", text));
        auto analysis = load_speaker_analysis(project.path());
        if (error.empty()) {
            CHECK(analysis);
        } else {
            REQUIRE(!analysis);
            CHECK(analysis.error().starts_with("Failed to parse speaker file: "));
            CHECK(analysis.error().contains(error));
        }
    }
}
