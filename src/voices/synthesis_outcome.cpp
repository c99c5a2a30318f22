/*
 * Scales one speaker's percentage into that of the whole run, and turns unspoken cues into JSON
 * and into one line of text.
 */
#include "voices/synthesis_outcome.h"

#include <algorithm>

SynthesisProgress speaker_progress(SynthesisProgress whole, int speaker, int speaker_count)
{
    if (!whole)
        return {};
    // Speaker 1, counted from 0, of 2 at 50 percent reports (100 + 50) / 2 = 75.
    return [=](int percent) { whole((speaker * 100 + percent) / std::max(speaker_count, 1)); };
}

JsonRecord to_json(const DroppedCue& cue)
{
    return {{"index", cue.index}, {"reason", cue.reason}};
}

std::string summarize_unvoiced_cues(std::span<const DroppedCue> dropped)
{
    constexpr std::size_t REASONS = 3;
    if (dropped.empty())
        return "every cue was voiced";
    std::string numbers, reasons;
    for (const DroppedCue& cue : dropped)
        numbers += fmt::format("{}{}", numbers.empty() ? "" : ",", cue.index);
    // first() may not ask for more cues than the span holds.
    for (const DroppedCue& cue : dropped.first(std::min(dropped.size(), REASONS)))
        reasons += fmt::format("{}cue {}: {}", reasons.empty() ? "" : "; ", cue.index, cue.reason);
    return fmt::format("{} cue(s) not voiced [{}]: {}{}", dropped.size(), numbers, reasons,
                       dropped.size() > REASONS ? " …" : "");
}
