#include "subtitles/gender_split_map.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/temporary_folder.h"

namespace {

// "1 2.0:A__MALE 2.1 3": the source line of each cue, and its part and speaker where it is one.
std::string origins(const fs::path& project, std::size_t cues)
{
    std::string text;
    const std::vector<CueOrigin> read = read_cue_origins(project, cues).value();
    for (const CueOrigin& cue : read) {
        text += fmt::format("{}{}", text.empty() ? "" : " ", cue.line);
        if (cue.speaker)
            text += fmt::format(".{}:{}", cue.part, *cue.speaker);
    }
    return text;
}

}

TEST_CASE("The map tells which cues came out of one line")
{
    TemporaryFolder project;
    fs::create_directory(project / "srt");
    CHECK(origins(project.path(), 3) == "1 2 3");
    struct Case {
        const char* what;
        const char* map;
        std::size_t cues;
        const char* origins;
    };
    for (auto [what, map, cues, expected] : {
             Case{"two lines, the later one first",
                  R"([{"lines": 7, "original_index": 4, "parts": [{"speaker": "B"}, {"speaker": "C"}]},
                      {"lines": 7, "original_index": 2, "parts": [{"speaker": "A"}, {"speaker": "B"}]}])",
                  7, "1 2.0:A 2.1:B 3 4.0:B 4.1:C 5"},
             Case{"an older map", R"([{"original_index": 1, "first_speaker": "A", "second_speaker": "B"}])",
                  3, "1.0:A 1.1:B 2"},
             Case{"a line that stayed whole", R"([{"original_index": 1, "parts": [{"speaker": null}]}])", 2,
                  "1 2"},
             Case{"made for another file",
                  R"([{"lines": 4, "original_index": 1, "parts": [{"speaker": "A"}, {"speaker": "B"}]}])", 3,
                  "1 2 3"},
             Case{"names lines beyond the file",
                  R"([{"original_index": 1, "parts": [{"speaker": "A"}, {"speaker": "B"}]},
                      {"original_index": 2000000000, "parts": [{"speaker": "A"}, {"speaker": "B"}]}])",
                  3, "1 2 3"},
             Case{"one line twice",
                  R"([{"original_index": 1, "parts": [{"speaker": "A"}, {"speaker": "B"}]},
                      {"original_index": 1, "parts": [{"speaker": "A"}, {"speaker": "B"}]}])",
                  5, "1 2 3 4 5"},
             Case{"damaged", R"([{"original_index": "1"}, 5)", 2, "1 2"},
         }) {
        CAPTURE(what);
        REQUIRE(write_file(project / "srt/gender_split_map.json", map));
        CHECK(origins(project.path(), cues) == expected);
    }
}
