#include "speakers/line_speakers.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/log.h"
#include "base/time.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::diarization_native";

// In seconds.
constexpr double RELIABLE_TURN = 1.0;
constexpr double LEAST_LINE = 0.4; // shorter ones tell nothing of a voice
constexpr double SHORT_LINE = 0.8;
constexpr double NEIGHBOUR_GAP = 0.5;

// How far the best voice leads, in likeness.
constexpr float AMBIGUOUS_BELOW = 0.25F;
constexpr float CLEAR_NEIGHBOUR = 0.3F;
constexpr float CLEAR = 0.35F;

struct Times {
    double start = 0, end = 0; // seconds
    double length() const { return end - start; }
    double middle() const { return (start + end) / 2; }
};

Times times_of(const SrtCue& line)
{
    const SoundSpan span = span_of(line);
    return {span.start, span.end};
}

Times times_of(const SpeakerTurn& turn)
{
    return {turn.start, turn.end};
}

double overlap(Times one, Times other)
{
    return std::max(0.0, std::min(one.end, other.end) - std::max(one.start, other.start));
}

struct Speaker {
    std::string label;
    std::vector<Voiceprint> voices;
};

std::vector<Speaker> collect_speakers(std::span<const SpeakerTurn> turns, const VoiceprintOf& voiceprint)
{
    std::vector<Speaker> speakers;
    for (const SpeakerTurn& turn : turns) {
        if (times_of(turn).length() < RELIABLE_TURN)
            continue;
        std::optional<Voiceprint> voice = voiceprint(turn.start, turn.end);
        if (!voice)
            continue;
        auto found = std::ranges::find(speakers, turn.speaker, &Speaker::label);
        if (found == speakers.end())
            found = speakers.insert(found, Speaker{turn.speaker, {}});
        found->voices.push_back(std::move(*voice));
    }
    for (Speaker& speaker : speakers)
        speaker.voices = {blend(speaker.voices)};
    return speakers;
}

struct Evidence {
    std::string speaker;
    float margin = 0; // by which it leads before the next
};

Evidence compare(const Voiceprint& voice, const std::vector<Speaker>& speakers)
{
    std::vector<std::pair<float, const Speaker*>> alike;
    for (const Speaker& speaker : speakers)
        alike.emplace_back(cosine_similarity(voice, speaker.voices[0]), &speaker);
    std::ranges::stable_sort(alike, std::greater(), [](const auto& entry) { return entry.first; });
    return {alike[0].second->label, alike[0].first - alike[1].first};
}

class Refinement
{
public:
    Refinement(std::span<const SrtCue> lines, std::span<const SpeakerTurn> turns,
               const std::vector<std::string>& labels)
        : m_lines(lines), m_turns(turns), m_labels(labels), m_evidence(lines.size()), m_order(lines.size())
    {
        std::iota(m_order.begin(), m_order.end(), 0);
        std::ranges::stable_sort(m_order, {}, [&](std::size_t line) { return lines[line].start; });
    }

    void listen(const std::vector<Speaker>& speakers, const VoiceprintOf& voiceprint)
    {
        for (std::size_t line : m_order) {
            const Times times = times_of(m_lines[line]);
            if (times.length() < LEAST_LINE)
                continue;
            if (auto voice = voiceprint(times.start, times.end)) {
                m_evidence[line] = compare(*voice, speakers);
                log_info(LOG,
                         "[Diarize Refine] seg {} ({:.2f}-{:.2f}s): acoustic {} margin {:.3f}, temporal {}",
                         m_lines[line].index, times.start, times.end, m_evidence[line]->speaker,
                         m_evidence[line]->margin, m_labels[line]);
            }
        }
    }

    std::vector<std::string> decide() const
    {
        std::vector<std::string> decided = m_labels;
        for (std::size_t place = 0; place < m_order.size(); place++) {
            const std::size_t line = m_order[place];
            if (!m_evidence[line] || m_labels[line].empty())
                continue;
            const double length = times_of(m_lines[line]).length();
            const float margin = m_evidence[line]->margin;
            if (length < SHORT_LINE && margin < AMBIGUOUS_BELOW)
                decided[line] = ask_neighbours(place).value_or(m_labels[line]);
            else if (margin >= CLEAR && time_of_label(line) < length / 2)
                decided[line] = m_evidence[line]->speaker;
            if (decided[line] != m_labels[line])
                log_info(LOG, "[Diarize Refine] seg {}: {} instead of {} (margin {:.3f}, {:.2f}s)",
                         m_lines[line].index, decided[line], m_labels[line], margin, length);
        }
        return decided;
    }

private:
    // A short answer mostly belongs to what is said right after it, else right before.
    std::optional<std::string> ask_neighbours(std::size_t place) const
    {
        auto speaker_of = [&](std::size_t neighbour, std::size_t earlier) -> std::optional<std::string> {
            const Times one = times_of(m_lines[m_order[earlier]]);
            const Times next = times_of(m_lines[m_order[earlier + 1]]);
            const std::optional<Evidence>& evidence = m_evidence[m_order[neighbour]];
            if (next.start - one.end >= NEIGHBOUR_GAP || !evidence || evidence->margin < CLEAR_NEIGHBOUR)
                return {};
            return evidence->speaker;
        };
        std::optional<std::string> speaker;
        if (place + 1 < m_order.size())
            speaker = speaker_of(place + 1, place);
        if (!speaker && place > 0)
            speaker = speaker_of(place - 1, place - 1);
        return speaker;
    }

    // How long its present speaker speaks in the line.
    double time_of_label(std::size_t line) const
    {
        double sum = 0;
        for (const SpeakerTurn& turn : m_turns)
            if (turn.speaker == m_labels[line])
                sum += overlap(times_of(turn), times_of(m_lines[line]));
        return sum;
    }

    std::span<const SrtCue> m_lines;
    std::span<const SpeakerTurn> m_turns;
    const std::vector<std::string>& m_labels;
    std::vector<std::optional<Evidence>> m_evidence; // of each line
    std::vector<std::size_t> m_order;                // the lines by their start
};

}

SoundSpan span_of(const SrtCue& line)
{
    return {to_seconds(line.start), to_seconds(line.end)};
}

std::vector<SoundSpan> spans_of(std::span<const SrtCue> lines)
{
    std::vector<SoundSpan> spans;
    for (const SrtCue& line : lines)
        spans.push_back(span_of(line));
    return spans;
}

std::vector<std::string> assign_temporal_speakers(std::span<const SrtCue> lines,
                                                  std::span<const SpeakerTurn> turns)
{
    std::vector<std::string> labels;
    for (const SrtCue& line : lines) {
        const Times times = times_of(line);
        auto shared = [&](const SpeakerTurn& turn) { return overlap(times_of(turn), times); };
        auto distance = [&](const SpeakerTurn& turn) {
            return std::abs(times_of(turn).middle() - times.middle());
        };
        auto chosen = std::ranges::max_element(turns, {}, shared);
        if (chosen != turns.end() && shared(*chosen) == 0)
            chosen = std::ranges::min_element(turns, {}, distance);
        labels.push_back(chosen == turns.end() ? "" : chosen->speaker);
    }
    return labels;
}

std::vector<std::string> refine_segment_speakers(std::span<const SrtCue> lines,
                                                 std::span<const SpeakerTurn> turns,
                                                 std::vector<std::string> labels,
                                                 const VoiceprintOf& voiceprint)
{
    const std::vector<Speaker> speakers = collect_speakers(turns, voiceprint);
    if (speakers.size() < 2)
        return labels;
    Refinement refinement(lines, turns, labels);
    refinement.listen(speakers, voiceprint);
    return refinement.decide();
}
