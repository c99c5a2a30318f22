#include "pipeline/dubbed_subtitles.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "support/temporary_folder.h"

using namespace std::chrono_literals;

TEST_CASE("The burned subtitles say what the dub says, when it says it")
{
    struct File {
        const char *name, *text;
    };
    const File ORIGINAL{"srt/original.srt", "1\n00:00:07,000 --> 00:00:08,000\nhello\n"};
    const File TRANSLATED{"srt/target.srt",
                          "1\n00:00:01,000 --> 00:00:02,000\na\n\n2\n00:00:02,000 --> 00:00:03,000\nb\n\n"
                          "3\n00:00:03,000 --> 00:00:04,000\nc\n"};
    const File EDITED{"srt/target.srt", "1\n00:00:01,000 --> 00:00:02,000\nedited\n"};
    const File SNAPSHOT{"srt/target.srt.tts_snapshot", TRANSLATED.text};
    // "b" got no speech.
    const char* heard = "1\n00:00:01,500 --> 00:00:02,500\na\n\n3\n00:00:03,500 --> 00:00:04,500\nc\n";

    struct Case {
        std::vector<File> files; // oldest first
        bool has_dub;
        const char* lines;
    };
    const char* SPOKEN = "a 1500 b 2000 c 3500 ";
    for (const auto& [files, has_dub, lines] : {
             Case{{ORIGINAL, TRANSLATED, {"srt/target_adjusted.srt", heard}}, true, SPOKEN},
             Case{{SNAPSHOT, {"srt/target_adjusted.srt", heard}, EDITED}, true, SPOKEN},
             Case{{{"srt/target_adjusted.srt", heard}, EDITED}, true, "edited 1000 "},
             Case{{SNAPSHOT, EDITED}, true, "a 1000 b 2000 c 3000 "}, // several speakers: at their own times
             Case{{SNAPSHOT, {"srt/target_adjusted.srt", heard}, EDITED}, false, "edited 1000 "},
             Case{{ORIGINAL}, false, "hello 7000 "},
             Case{{{"target.srt", EDITED.text}}, true, "edited 1000 "}, // an old project
         }) {
        TemporaryFolder project;
        fs::create_directories(project / "srt");
        fs::file_time_type time = fs::file_time_type::clock::now() - 1h;
        for (auto [name, text] : files) {
            REQUIRE(write_file(project / name, text));
            fs::last_write_time(project / name, time += 1min);
        }
        std::string found;
        std::vector<SrtCue> cues = pick_burn_subtitles(project.path(), has_dub).value();
        for (const SrtCue& cue : cues)
            found += fmt::format("{} {} ", cue.text, cue.start.count());
        CHECK(found == lines);
    }
    CHECK_FALSE(pick_burn_subtitles("/none", true));
}
