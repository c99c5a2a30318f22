#include "speech/subtitle_merger.h"

#include <cmath>

#include <doctest/doctest.h>

#include "base/files.h"
#include "media/wav.h"
#include "subtitles/srt.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

namespace {

std::vector<std::string> merged_texts(const std::vector<SrtCue>& cues, const fs::path& folder)
{
    REQUIRE(write_srt_file(folder / "a.srt", cues));
    merge_subtitles_after_asr(folder / "a.srt", folder / "a.wav");
    std::vector<std::string> texts;
    std::vector<SrtCue> found = read_srt_file(folder / "a.srt").value();
    for (const SrtCue& cue : found)
        texts.push_back(cue.text);
    return texts;
}

}

TEST_CASE("Pieces of a sentence are joined as they were said")
{
    TemporaryFolder folder;
    struct Case {
        const char* what;
        std::vector<SrtCue> cues;
        std::vector<std::string> merged;
    };
    for (const auto& [what, cues, merged] : {
             Case{"a short pause",
                  {{1, 0s, 1s, "We paid"}, {2, 1400ms, 2s, "20 dollars."}},
                  {"We paid 20 dollars."}},
             Case{"a long one", {{1, 0s, 1s, "Hello"}, {2, 1600ms, 2s, "world"}}, {"Hello", "world"}},
             Case{"Spanish", {{1, 0s, 1s, "No"}, {2, 1s, 2s, "te vayas."}}, {"No te vayas."}},
             Case{"a name", {{1, 0s, 1s, "Ask Mr."}, {2, 1s, 2s, "Johnson."}}, {"Ask Mr. Johnson."}},
             Case{"a sentence goes on", {{1, 0s, 1s, "If he…"}, {2, 1s, 2s, "leaves"}}, {"If he… leaves"}},
             Case{"Hindi", {{1, 0s, 1s, "वह गया।"}, {2, 1s, 2s, "फिर"}}, {"वह गया।", "फिर"}},
             Case{"Japanese", {{1, 0s, 1s, "行っ"}, {2, 1s, 2s, "てきた"}}, {"行ってきた"}},
             Case{"a pause in Chinese", {{1, 0s, 1s, "走吧"}, {2, 1300ms, 2s, "他来了"}}, {"走吧 他来了"}},
             Case{"10 s", {{1, 0s, 5s, "a"}, {2, 5s, 10s, "b"}, {3, 10s, 11s, "c"}}, {"a b", "c"}},
             Case{"200 characters",
                  {{1, 0s, 1s, std::string(198, 'a')}, {2, 1s, 2s, "b"}, {3, 2s, 3s, "c"}},
                  {std::string(198, 'a') + " b", "c"}},
             Case{"nothing", {}, {}},
         }) {
        CAPTURE(what);
        CHECK(merged_texts(cues, folder.path()) == merged);
    }
}

TEST_CASE("Closing phrases go where nobody speaks")
{
    TemporaryFolder folder;
    std::vector<std::int16_t> sound(40 * 1000);
    for (std::size_t i = 0; i < 20'000; i++)
        sound[i] = static_cast<std::int16_t>(5000 * std::sin(static_cast<double>(i) / 3));
    REQUIRE(write_wav(folder / "a.wav", sound, 1000));
    CHECK(merged_texts({{1, 0s, 5s, "That was it."},
                        {2, 5s, 7s, "Thanks for watching!"},
                        {3, 30s, 32s, "Thank you."},
                        {4, 33s, 34s, "Stay."},
                        {5, 35s, 50s, "Subtitles by Ann"}},
                       folder.path()) ==
          std::vector<std::string>{"That was it.", "Thanks for watching!", "Stay."});
}
