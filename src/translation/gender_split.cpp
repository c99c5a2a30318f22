/*
 * Finds, within long cues, the moments where the voice's gender changes from one speaker turn to
 * the next, cuts the text at about the same share of its length, and joins the parts again later.
 * Detection gives plans that name a cue by its position and carry cut times and genders; splitting
 * turns one plan into parts, from which an entry for the map is made. Merging needs no plan, only
 * the origins that tell which cues belong to one line. Nothing is kept between the calls.
 */
#include "translation/gender_split.h"

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "language/sentences.h"
#include "language/words.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// In seconds.
constexpr double LEAST_LINE = 4;
constexpr double LEAST_OVERLAP = 0.5;
// Seconds that must remain on both sides of a cut.
constexpr double LEAST_PART = 1;

constexpr std::size_t CUT_REACH = 2; // words; the times are not exact

// One turn clipped to one cue. A cue has several of these when several turns overlap it.
struct Segment {
    std::size_t cue;
    SoundSpan span;
};

// The turns within each line that is long enough for two people.
std::vector<Segment> segments_of(std::span<const SrtCue> cues, std::span<const SpeakerTurn> turns)
{
    std::vector<Segment> segments;
    for (std::size_t i = 0; i < cues.size(); i++) {
        double start = to_seconds(cues[i].start), end = to_seconds(cues[i].end);
        if (end - start < LEAST_LINE)
            continue;
        // A turn outside the line gives a span that ends before it starts, so the check on length
        // drops it too. For a line from 10 to 16 s, turns of 9–13 and 12.8–17 become 10–13 and
        // 12.8–16.
        for (const SpeakerTurn& turn : turns)
            if (SoundSpan span{std::max(start, turn.start), std::min(end, turn.end)};
                span.end - span.start >= LEAST_OVERLAP)
                segments.push_back({i, span});
    }
    return segments;
}

}

std::vector<PresplitPlan> detect_gender_for_presplit(std::span<const SrtCue> cues,
                                                     const SpeakerAnalysis& speakers,
                                                     const std::filesystem::path& audio, std::stop_token stop)
{
    const std::vector<Segment> segments = segments_of(cues, speakers.turns);
    std::vector<PresplitPlan> plans;
    if (segments.empty())
        return plans;
    std::vector<SoundSpan> spans;
    for (const Segment& segment : segments)
        spans.push_back(segment.span);
    auto heard = detect_segment_genders(audio, spans, stop);
    // A failure here costs only the splits: the empty list leaves every line whole.
    if (!heard) {
        log_warn(LOG, "[Pipeline] Gender segment detection failed for pre-split: {}", heard.error());
        return plans;
    }

    // Only neighbours within one cue are compared. An Unknown between a man and a woman therefore
    // hides the change, since neither pair has two known genders.
    for (std::size_t next = 1; next < segments.size(); next++) {
        std::size_t cue = segments[next].cue;
        Gender before = (*heard)[next - 1].gender, after = (*heard)[next].gender;
        if (segments[next - 1].cue != cue || before == after || before == Gender::Unknown ||
            after == Gender::Unknown)
            continue;
        // Segments come in the order of the cues, so a plan for this cue can only be the newest
        // one.
        bool is_first = plans.empty() || plans.back().position != cue;
        double last = is_first ? to_seconds(cues[cue].start) : plans.back().split_times.back();
        double time = segments[next].span.start;
        // In a cue from 10 to 16 s, a change at 12.8 leaves 2.8 and 3.2 s and is taken; one at
        // 15.5 would leave half a second and is passed over.
        if (time - last < LEAST_PART || to_seconds(cues[cue].end) - time < LEAST_PART)
            continue;
        // A plan begins with its first accepted cut, so a cue without one gets none. The speaker
        // is looked up by the cue's `index`, while the plan keeps its position in the list.
        if (is_first) {
            std::string speaker = speakers.speaker_of(cues[cue].index);
            plans.push_back({cue, {}, {before}, speaker.empty() ? "UNKNOWN" : speaker});
        }
        plans.back().split_times.push_back(time);
        plans.back().genders.push_back(after);
    }
    return plans;
}

std::vector<SrtCue> gender_split_subtitles(const SrtCue& cue, const PresplitPlan& plan)
{
    const std::u32string text = to_code_points(cue.text);
    const double start = to_seconds(cue.start), length = to_seconds(cue.end) - start;
    std::vector<std::size_t> places;
    // Takes the speech to run at an even pace: with 60 characters from 10 to 16 s, a cut at 12.8 s
    // falls near character 28. The plan must belong to this cue, or the shares mean nothing.
    for (double time : plan.split_times)
        places.push_back(saturate<std::size_t>((time - start) / length * static_cast<double>(text.size())));
    const std::vector<std::size_t> cuts = likely_cuts(text, places, CUT_REACH);
    if (cuts.empty()) {
        log_warn(LOG, "[Pipeline] Subtitle {} has too few words for a gender split — keeping it unsplit",
                 cue.index);
        return {cue};
    }
    std::vector<SrtCue> parts;
    milliseconds begin = cue.start;
    for (std::string& piece : cut_text(text, cuts)) {
        const std::size_t i = parts.size();
        const milliseconds end = i < plan.split_times.size() ? to_milliseconds(plan.split_times[i]) : cue.end;
        // Cue 7 gives 7000, 7001 and so on, apart from the parts of cue 8 as long as there are no
        // more than 1000.
        parts.push_back({cue.index * 1000 + static_cast<int>(i), begin, end, std::move(piece),
                         plan.speaker + (plan.genders[i] == Gender::Male ? "__MALE" : "__FEMALE")});
        begin = end;
    }
    return parts;
}

Json gender_split_entry(const SrtCue& cue, const PresplitPlan& plan, std::span<const SrtCue> parts,
                        std::size_t line_count)
{
    Json entry{{"original_index", cue.index},     {"split", true},
               {"split_times", plan.split_times}, {"lines", line_count},
               {"genders", Json::array()},        {"parts", Json::array()}};
    for (Gender gender : plan.genders)
        entry["genders"].push_back(gender_text(gender));
    for (const SrtCue& part : parts)
        entry["parts"].push_back({{"index", part.index},
                                  {"speaker", part.speaker ? Json(*part.speaker) : Json()},
                                  {"text", part.text}});
    return entry;
}

std::vector<SrtCue> merge_presplit_children(std::span<const SrtCue> cues, std::span<const CueOrigin> origins)
{
    std::vector<SrtCue> lines;
    for (std::size_t i = 0; i < cues.size(); i++) {
        if (origins[i].part == 0) {
            lines.push_back(cues[i]);
            lines.back().index = origins[i].line;
            continue;
        }
        // A later part goes onto the line that its first part opened, so the first cue of the list
        // must have part 0. The start stays that of the first part, and the end becomes that of
        // the last.
        SrtCue& line = lines.back();
        line.text = join_texts(line.text, cues[i].text);
        line.end = cues[i].end;
    }
    return lines;
}
