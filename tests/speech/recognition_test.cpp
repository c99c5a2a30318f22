#include "speech/recognition.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/json.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("What was heard becomes subtitles in the language's script")
{
    TemporaryFolder folder;
    const fs::path srt = folder / "a.srt";
    const Speech speech{folder / "a.wav", std::vector<float>(40000)};
    struct Case {
        const char *heard, *wanted, *text, *language, *written;
    };
    for (auto [heard, wanted, text, language, written] : {
             Case{"zh", "auto", "雖然他說", "zh", "虽然他说"},
             Case{"yue", "zh", "雖然他說", "zh", "虽然他说"},
             Case{"zh", "zh-TW", "虽然他说", "zh-TW", "雖然他說"}, // the user chose the script
             Case{"EN", "zh-TW", "Hello", "en", "Hello"},
             Case{"ja", "ja", "学校", "ja", "学校"},
         }) {
        CHECK(write_recognition(srt, speech, {"a", "b", heard, {{text, 0s, 2s}}}, wanted) == language);
        CHECK(read_srt_file(srt).value()[0].text == written);
        // The speakers are found by what was heard.
        CHECK(read_asr_raw(srt).value() == std::vector<TimedSegment>{{text, 0s, 2s}});
    }
    CHECK(read_json_file(folder / "asr_raw.json").value()["audio_duration_sec"] == 2.5);
}
