/*
 * Lengthens cues to at least a second, or 50 ms per visible character, then cuts each at the next
 * start that counts.
 */
#include "subtitles/reading_time.h"

#include <algorithm>

#include "base/text.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

std::vector<SrtCue> time_for_reading(std::span<const SrtCue> cues)
{
    constexpr milliseconds LEAST = 1s, CHARACTER = 50ms;
    constexpr milliseconds OVERLAP = 500ms; // more is meant
    std::vector<milliseconds> starts;
    for (const SrtCue& cue : cues)
        starts.push_back(cue.start);
    std::ranges::sort(starts);

    std::vector<SrtCue> timed(cues.begin(), cues.end());
    for (SrtCue& cue : timed) {
        const milliseconds middle = cue.start + (cue.end - cue.start) / 2;
        // A cue from 0 to 2000 ms looks for starts after 1500: one at 1700 cuts it, one at 1200 is
        // meant as overlap.
        const auto next = std::ranges::upper_bound(starts, std::max(middle, cue.end - OVERLAP));
        const auto characters = static_cast<int>(character_count(visible_subtitle_text(cue.text)));
        cue.end = std::max(cue.end, cue.start + std::max(LEAST, characters * CHARACTER));
        // Comes last, so that the added time never runs into that cue.
        if (next != starts.end())
            cue.end = std::min(cue.end, *next);
    }
    return timed;
}
