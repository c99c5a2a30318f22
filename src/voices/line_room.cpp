/*
 * Gives each cue its start and the time until another voice takes over. Rooms keep the order of
 * the cues; only pointers to them are sorted.
 */
#include "voices/line_room.h"

#include <algorithm>

#include "base/time.h"

std::vector<LineRoom> find_line_rooms(std::span<const SrtCue> cues, const OnsetMap& onsets, double film_end)
{
    std::vector<LineRoom> rooms;
    for (const SrtCue& cue : cues) {
        const auto onset = onsets.find(cue.index);
        // An onset moves the start alone, so a late voice also has a shorter length.
        const double start = to_seconds(cue.start) + (onset == onsets.end() ? 0 : onset->second);
        const double end = to_seconds(cue.end);
        rooms.push_back({start, end, end - start});
    }

    // Pointers are taken only now, as a growing vector would move the rooms.
    std::vector<LineRoom*> by_start;
    for (LineRoom& room : rooms)
        by_start.push_back(&room);
    std::ranges::stable_sort(by_start, {}, &LineRoom::start);
    for (auto line = by_start.begin(); line != by_start.end(); ++line) {
        double& end = (*line)->end; // as yet that of its voice in the film, as with all later ones
        auto next =
            std::find_if(line + 1, by_start.end(), [&](const LineRoom* other) { return other->end > end; });
        // Of lines at 0–4, 1–2 and 5–8 the first skips the interjection and gets until 5. With 0–4
        // and 3–6 it keeps its own end, 4.
        end = next == by_start.end() ? film_end : std::min(film_end, std::max((*next)->start, end));
    }
    return rooms;
}
