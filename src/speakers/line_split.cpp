#include "speakers/line_split.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "language/words.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::services::diarization_native";

// In seconds.
constexpr double SHORT_TURN = 1.0;
constexpr double ADJACENT = 0.02;
constexpr double LEAST_GAP = 0.05; // shorter ones have no middle worth to cut in
constexpr double LEAST_PIECE = 0.3;

constexpr std::size_t CUT_REACH = 2; // words; the times are not exact

milliseconds to_line_time(double seconds)
{
    return std::chrono::floor<milliseconds>(std::chrono::nanoseconds(std::llround(seconds * 1e9)));
}

// Without those that lie inside another: an interjection does not end the other's turn.
std::vector<SpeakerTurn> turns_in(double start, double end, std::span<const SpeakerTurn> turns)
{
    std::vector<SpeakerTurn> inside;
    for (const SpeakerTurn& turn : turns)
        if (turn.start < end && turn.end > start && turn.start < turn.end)
            inside.push_back(turn);
    std::ranges::stable_sort(inside, {}, &SpeakerTurn::start);
    std::vector<SpeakerTurn> kept;
    for (const SpeakerTurn& turn : inside) {
        if (!kept.empty() && kept.back().start == turn.start && kept.back().end < turn.end)
            kept.pop_back();
        if (kept.empty() || turn.end > kept.back().end)
            kept.push_back(turn);
    }
    return kept;
}

bool are_adjacent(const SpeakerTurn& one, const SpeakerTurn& next)
{
    return next.start - one.end <= ADJACENT;
}

double length_of(const SpeakerTurn& turn)
{
    return turn.end - turn.start;
}

// The shortest first, each into the longer of its neighbours.
void merge_short_turns(std::vector<SpeakerTurn>& turns)
{
    while (true) {
        std::optional<std::size_t> shortest;
        std::size_t partner = 0;
        for (std::size_t i = 0; i < turns.size(); i++) {
            const double length = length_of(turns[i]);
            if (length >= (shortest ? length_of(turns[*shortest]) : SHORT_TURN))
                continue;
            const bool joins_previous = i > 0 && are_adjacent(turns[i - 1], turns[i]);
            const bool joins_next = i + 1 < turns.size() && are_adjacent(turns[i], turns[i + 1]);
            if (!joins_previous && !joins_next)
                continue;
            shortest = i;
            partner = joins_previous && (!joins_next || length_of(turns[i - 1]) >= length_of(turns[i + 1]))
                          ? i - 1
                          : i + 1;
        }
        if (!shortest)
            return;
        const SpeakerTurn& merged = turns[*shortest];
        turns[partner].start = std::min(turns[partner].start, merged.start);
        turns[partner].end = std::max(turns[partner].end, merged.end);
        turns.erase(turns.begin() + static_cast<std::ptrdiff_t>(*shortest));
    }
}

// The times at which another voice goes on.
std::vector<double> find_boundaries(const SrtCue& line, std::span<const SpeakerTurn> all_turns)
{
    const double start = to_seconds(line.start), end = to_seconds(line.end);
    std::vector<SpeakerTurn> turns = turns_in(start, end, all_turns);
    merge_short_turns(turns);
    std::vector<double> changes;
    for (std::size_t i = 1; i < turns.size(); i++) {
        const SpeakerTurn &one = turns[i - 1], &next = turns[i];
        const double change = next.start - one.end >= LEAST_GAP ? (one.end + next.start) / 2 : one.end;
        if (one.speaker != next.speaker && change > start + LEAST_PIECE && change < end - LEAST_PIECE)
            changes.push_back(change);
    }
    std::ranges::sort(changes);
    std::vector<double> boundaries;
    for (double change : changes)
        if (change - (boundaries.empty() ? start + LEAST_PIECE : boundaries.back()) >= LEAST_PIECE)
            boundaries.push_back(change);
    return boundaries;
}

// The character at which the recogniser was at that time.
std::optional<std::size_t> character_spoken_at(double seconds, std::span<const SpokenSpan> spans)
{
    const milliseconds time = to_milliseconds(seconds);
    auto behind = std::ranges::find_if(spans.rbegin(), spans.rend(),
                                       [&](const SpokenSpan& span) { return span.start < time; });
    if (behind == spans.rend())
        return {};
    if (time >= behind->end)
        return behind->to;
    const double share = static_cast<double>((time - behind->start).count()) /
                         static_cast<double>((behind->end - behind->start).count());
    return behind->from +
           static_cast<std::size_t>(std::llround(static_cast<double>(behind->to - behind->from) * share));
}

// One text more than boundaries; none when it cannot be divided.
std::vector<std::string> divide_text(const SrtCue& line, std::span<const SpokenSpan> spans,
                                     std::span<const double> boundaries)
{
    const std::u32string text = to_code_points(line.text);
    const double start = to_seconds(line.start), duration = to_seconds(line.end) - start;
    std::vector<std::size_t> places;
    for (double boundary : boundaries) {
        const double evenly = (boundary - start) / duration * static_cast<double>(text.size());
        places.push_back(character_spoken_at(boundary, spans).value_or(std::llround(evenly)));
    }
    const std::vector<std::size_t> cuts = likely_cuts(text, places, CUT_REACH);
    return cuts.empty() ? std::vector<std::string>() : cut_text(text, cuts);
}

}

std::vector<SrtCue> split_lines_at_speaker_changes(std::span<const SrtCue> lines,
                                                   std::span<const std::vector<SpokenSpan>> spans,
                                                   std::span<const SpeakerTurn> turns)
{
    std::vector<SrtCue> split;
    auto add = [&](milliseconds start, milliseconds end, std::string text) {
        split.push_back({static_cast<int>(split.size()) + 1, start, end, std::move(text), {}});
    };
    for (std::size_t i = 0; i < lines.size(); i++) {
        const SrtCue& line = lines[i];
        const std::vector<double> boundaries = find_boundaries(line, turns);
        const std::vector<std::string> texts =
            boundaries.empty() ? std::vector<std::string>() : divide_text(line, spans[i], boundaries);
        if (texts.empty()) {
            add(line.start, line.end, line.text);
            continue;
        }
        log_info(LOG, "[Diarize Native] Splitting segment {} at {} boundaries ({:.1f}s): '{}'", line.index,
                 boundaries.size(), to_seconds(line.end - line.start), fmt::join(texts, " | "));
        milliseconds start = line.start;
        for (std::size_t piece = 0; piece < texts.size(); piece++) {
            milliseconds end = piece < boundaries.size() ? to_line_time(boundaries[piece]) : line.end;
            add(start, end, texts[piece]);
            start = end;
        }
    }
    return split;
}
