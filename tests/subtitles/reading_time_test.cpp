#include "subtitles/reading_time.h"

#include <doctest/doctest.h>

using namespace std::chrono_literals;

TEST_CASE("Subtitles stand long enough to be read, and one at a time")
{
    struct Case {
        const char* name;
        std::vector<SrtCue> cues; // of which the first counts
        std::chrono::milliseconds end;
    };
    for (const Case& c : std::vector<Case>{
             {"long enough", {{1, 1s, 3s}, {2, 4s, 5s}}, 3s},
             {"short, with room", {{1, 1s, 1250ms}, {2, 4s, 5s}}, 2s},
             {"short, with little room", {{1, 1s, 1250ms}, {2, 1500ms, 5s}}, 1500ms},
             {"short, and the last", {{1, 1s, 1250ms}}, 2s},
             {"said faster than read", {{1, 1s, 2s, std::string(60, 'a')}, {2, 6s, 7s}}, 4s},
             {"into the next", {{1, 1s, 3s}, {2, 2880ms, 5s}}, 2880ms},
             {"said together", {{1, 1s, 3s}, {2, 2s, 5s}}, 3s},
             {"said together, and into the next", {{1, 1s, 3s}, {2, 2s, 2800ms}, {3, 2900ms, 4s}}, 2900ms},
             {"a short one, said together", {{1, 1s, 1400ms}, {2, 1100ms, 3s}}, 2s},
         }) {
        CAPTURE(c.name);
        CHECK(time_for_reading(c.cues).front().end == c.end);
    }
}
