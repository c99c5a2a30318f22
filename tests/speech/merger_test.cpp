#include "speech/subtitle_merger.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("Pieces of a sentence are joined")
{
    TemporaryFolder folder;
    struct Case {
        const char* what;
        std::vector<SrtCue> cues;
        std::string_view language;
        std::vector<std::string> merged;
    };
    for (const auto& [what, cues, language, merged] : {
             Case{"a short pause", {{1, 0s, 1s, "Hello"}, {2, 1200ms, 2s, "world"}}, "en", {"Hello, world"}},
             Case{"a long one", {{1, 0s, 1s, "Hello"}, {2, 1600ms, 2s, "world"}}, "en", {"Hello", "world"}},
             Case{"a comma", {{1, 0s, 1s, "Hello,"}, {2, 1s, 2s, "world"}}, "en", {"Hello, world"}},
             Case{"punctuation follows", {{1, 0s, 1s, "Hello"}, {2, 1s, 2s, "! you"}}, "en", {"Hello! you"}},
             Case{"Chinese", {{1, 0s, 1s, "你好"}, {2, 1s, 2s, "世界"}}, "zh", {"你好，世界"}},
             Case{"Japanese", {{1, 0s, 1s, "はい、"}, {2, 1s, 2s, "そう"}}, "ja", {"はい、そう"}},
             Case{"Korean", {{1, 0s, 1s, "네"}, {2, 1s, 2s, "알겠습니다"}}, "ko", {"네, 알겠습니다"}},
             Case{"a sentence ends", {{1, 0s, 1s, "One? "}, {2, 1s, 2s, "Two"}}, "en", {"One? ", "Two"}},
             Case{"10 s", {{1, 0s, 5s, "a"}, {2, 5s, 10s, "b"}, {3, 10s, 11s, "c"}}, "en", {"a, b", "c"}},
             Case{"200 characters",
                  {{1, 0s, 1s, std::string(199, 'a')}, {2, 1s, 2s, "b"}, {3, 2s, 3s, "c"}},
                  "en",
                  {std::string(199, 'a') + ", b", "c"}},
             Case{"white space",
                  {{1, 0s, 1s, "a  b"}, {2, 9s, 10s, "c  d"}, {3, 10s, 11s, "e"}},
                  "en",
                  {"a  b", "c d, e"}},
             Case{"nothing", {}, "en", {}},
         }) {
        CAPTURE(what);
        REQUIRE(write_srt_file(folder / "a.srt", cues));
        merge_subtitles_after_asr(folder / "a.srt", language);
        std::vector<std::string> texts;
        std::vector<SrtCue> found = read_srt_file(folder / "a.srt").value();
        for (const SrtCue& cue : found)
            texts.push_back(cue.text);
        CHECK(texts == merged);
    }
}
