/*
 * Gives the turns of a diarization new labels, so that one person has one label; their order and
 * times stay. The first way goes by voice: a print is taken of each turn, the reliable ones are
 * pooled by label into groups, alike groups are merged, and then each turn is assigned to a group
 * and the groups are numbered by speaking time. With fewer than two reliable turns the labels stay
 * untouched and the second way takes over, which looks only at speaking time and overlap and takes
 * no account of a wanted count.
 */
#include "speakers/speaker_groups.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "base/log.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::diarization_native";

// Shorter turns do not shape a group, but are still assigned to one at the end.
constexpr double RELIABLE_TURN = 1.0; // seconds; shorter ones tell little of a voice
constexpr double WELL_KNOWN = 8.0;    // seconds of a group; its voices are then compared one by one
// For the mean over all pairs of voices, when both groups reach WELL_KNOWN. ALIKE is for the
// blended prints of less known groups. When a count is given, neither limit is applied.
constexpr float ALIKE_PAIRWISE = 0.45F;
constexpr float ALIKE = 0.35F;
constexpr double LEAST_SHARE = 0.08; // of all speech; who speaks less may be a mistake

double seconds_of(const SpeakerTurn& turn)
{
    return turn.end - turn.start;
}

// What one label of the diarization sounds like.
struct Voice {
    std::string label;
    // Reliable turns only, so this can be less than the label's whole speaking time.
    double seconds = 0;
    std::vector<Voiceprint> prints;
    Voiceprint print; // of them all
};
using Group = std::vector<Voice>; // one person

double seconds_of(const Group& group)
{
    return std::accumulate(group.begin(), group.end(), 0.0,
                           [](double sum, const Voice& voice) { return sum + voice.seconds; });
}

// The prints are blended as they are, without regard to seconds, so a label heard briefly weighs
// as much as one heard for long. The group must not be empty, as blend() needs a first voice.
Voiceprint voice_of(const Group& group)
{
    std::vector<Voiceprint> prints;
    for (const Voice& voice : group)
        prints.push_back(voice.print);
    return blend(prints);
}

// Groups of two and three voices give six similarities, of which this is the mean.
float mean_pairwise_similarity(const Group& one, const Group& other)
{
    float sum = 0;
    for (const Voice& a : one)
        for (const Voice& b : other)
            sum += cosine_similarity(a.print, b.print);
    return sum / static_cast<float>(one.size() * other.size());
}

// One group with a single voice for each label that has a reliable turn, in order of first
// appearance. `prints` must run parallel to `turns`.
std::vector<Group> collect_voices(const std::vector<SpeakerTurn>& turns,
                                  const std::vector<std::optional<Voiceprint>>& prints)
{
    std::vector<Group> groups;
    for (std::size_t i = 0; i < turns.size(); i++) {
        if (!prints[i] || seconds_of(turns[i]) < RELIABLE_TURN)
            continue;
        auto found =
            std::ranges::find(groups, turns[i].speaker, [](const Group& group) { return group[0].label; });
        // Inserting may move the groups in memory, so `found` is taken anew from insert().
        if (found == groups.end())
            found = groups.insert(found, Group{Voice{.label = turns[i].speaker}});
        found->front().seconds += seconds_of(turns[i]);
        found->front().prints.push_back(*prints[i]);
    }
    for (Group& group : groups)
        group[0].print = blend(group[0].prints);
    return groups;
}

// Two places in the list of groups, with `one` always before `other`; merge_alike() relies on that
// order.
struct Match {
    std::size_t one = 0, other = 0;
    float score = 0;
    bool is_pairwise = false;
};

// Nothing when fewer than two groups are left or, with `must_be_alike`, when no pair reaches its
// limit. Of equal scores the first pair wins.
std::optional<Match> find_most_alike(const std::vector<Group>& groups, bool must_be_alike)
{
    std::vector<Voiceprint> voices;
    std::ranges::transform(groups, std::back_inserter(voices), voice_of);
    std::optional<Match> best;
    for (std::size_t i = 0; i < groups.size(); i++)
        for (std::size_t j = i + 1; j < groups.size(); j++) {
            Match match{i, j};
            // The less known group decides: 20 s and 9 s are compared voice by voice, 20 s and 5 s
            // by their blended prints. A score of 0.40 would thus be too low for the first pair
            // but enough for the second.
            match.is_pairwise = std::min(seconds_of(groups[i]), seconds_of(groups[j])) >= WELL_KNOWN;
            match.score = match.is_pairwise ? mean_pairwise_similarity(groups[i], groups[j])
                                            : cosine_similarity(voices[i], voices[j]);
            if ((!must_be_alike || match.score >= (match.is_pairwise ? ALIKE_PAIRWISE : ALIKE)) &&
                (!best || match.score > best->score))
                best = match;
        }
    return best;
}

// Each round removes one group, so the loop ends. Without a count it runs until no pair is alike
// enough; with one, until the groups are no more than that. A count above the number of groups
// changes nothing, and one below 1 still leaves a single group, since then there is no pair.
void merge_alike(std::vector<Group>& groups, std::optional<int> count)
{
    while (!count || std::cmp_greater(groups.size(), *count)) {
        const std::optional<Match> match = find_most_alike(groups, !count);
        if (!match)
            return;
        Group &one = groups[match->one], &other = groups[match->other];
        log_info(LOG, "[Diarize Native] Re-cluster merge: {} + {} ({} cos {:.3f}, speech {:.1f}s/{:.1f}s)",
                 one[0].label, other[0].label, match->is_pairwise ? "mean pairwise" : "group", match->score,
                 seconds_of(one), seconds_of(other));
        std::ranges::move(other, std::back_inserter(one));
        // The last group fills the gap: of A B C D, merging A and B leaves A D C. `one` stands
        // before `other`, so it is never the group moved here. The changed order does no harm,
        // because the final numbers come from speaking time.
        if (&other != &groups.back())
            other = std::move(groups.back());
        groups.pop_back();
    }
}

// The group of each turn: by its voice or, when that is unknown, that of the nearest turn.
std::vector<std::size_t> assign_turns(const std::vector<SpeakerTurn>& turns,
                                      const std::vector<std::optional<Voiceprint>>& prints,
                                      const std::vector<Group>& groups)
{
    std::vector<Voiceprint> voices;
    std::ranges::transform(groups, std::back_inserter(voices), voice_of);
    std::vector<std::optional<std::size_t>> chosen(turns.size());
    // Every turn with a print goes by its own voice, even a short one. Its old label is not asked,
    // so turns that shared a label may end in different groups.
    for (std::size_t i = 0; i < turns.size(); i++)
        if (prints[i]) {
            auto likeness = [&](const Voiceprint& voice) { return cosine_similarity(voice, *prints[i]); };
            chosen[i] = std::ranges::max_element(voices, {}, likeness) - voices.begin();
        }
    // Distance is from middle to middle: turns at 0-2 s and 3-7 s are 4 s apart. A turn settled
    // earlier in this loop counts as a neighbour too, and at equal distance the earlier one in the
    // list wins.
    for (std::size_t i = 0; i < turns.size(); i++) {
        double nearest = std::numeric_limits<double>::infinity();
        auto middle = [&](std::size_t turn) { return (turns[turn].start + turns[turn].end) / 2; };
        for (std::size_t other = 0; !prints[i] && other < turns.size(); other++)
            if (double distance = std::abs(middle(other) - middle(i));
                chosen[other] && other != i && distance < nearest) {
                nearest = distance;
                chosen[i] = chosen[other];
            }
    }
    std::vector<std::size_t> groups_of_turns;
    // Each entry is set by now, because recluster_by_embeddings() comes here only with at least
    // two known voices, from which the others can take their group.
    for (auto group : chosen)
        groups_of_turns.push_back(*group);
    return groups_of_turns;
}

// Counts all turns here, the short ones too. Groups with 5, 30 and 12 s give the order 1, 2, 0, so
// group 1 becomes "SPEAKER_00" and group 0 "SPEAKER_02". A group that no turn chose has 0 s and
// sorts behind those with speech.
void label_by_speaking_time(std::vector<SpeakerTurn>& turns, const std::vector<std::size_t>& groups_of_turns,
                            std::size_t group_count)
{
    std::vector<double> seconds(group_count);
    for (std::size_t i = 0; i < turns.size(); i++)
        seconds[groups_of_turns[i]] += seconds_of(turns[i]);
    std::vector<std::size_t> order(group_count);
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](std::size_t group) { return seconds[group]; });
    for (std::size_t i = 0; i < turns.size(); i++)
        turns[i].speaker =
            speaker_label(static_cast<int>(std::ranges::find(order, groups_of_turns[i]) - order.begin()));
}

// False, with the turns as they were, when too few voices can be compared.
bool recluster_by_embeddings(std::vector<SpeakerTurn>& turns, const VoiceprintOf& voiceprint,
                             std::optional<int> count)
{
    if (turns.size() < 2)
        return false;
    std::vector<std::optional<Voiceprint>> prints;
    std::size_t reliable = 0;
    for (const SpeakerTurn& turn : turns) {
        prints.push_back(voiceprint(turn.start, turn.end));
        reliable += prints.back() && seconds_of(turn) >= RELIABLE_TURN;
    }
    // Decided before any label changes, so that the fallback gets the turns as they came. It also
    // makes sure that there is at least one group to assign turns to.
    if (reliable < 2) {
        log_info(LOG, "[Diarize Native] Re-clustering skipped: only {} turns ≥ {:.1f}s", reliable,
                 RELIABLE_TURN);
        return false;
    }
    // Must be counted before the labels are overwritten below.
    const std::size_t raw_count = count_speakers(turns);
    std::vector<Group> groups = collect_voices(turns, prints);
    merge_alike(groups, count);
    label_by_speaking_time(turns, assign_turns(turns, prints, groups), groups.size());
    log_info(LOG,
             "[Diarize Native] Acoustic re-clustering: {} raw clusters → {} speakers (min_reliable={:.1f}s, "
             "merge_th={:.2f})",
             raw_count, count_speakers(turns), RELIABLE_TURN, ALIKE);
    return true;
}

struct SpeakingTime {
    std::string label;
    double seconds = 0;
};

// Sums the time shared by each pair of their turns: 0-5 s and 3-8 s share 5 - 3 = 2 s. Turns that
// do not meet would give a negative number and count as 0.
double overlap(const std::vector<SpeakerTurn>& turns, const std::string& one, const std::string& other)
{
    double sum = 0;
    for (const SpeakerTurn& a : turns)
        for (const SpeakerTurn& b : turns)
            if (a.speaker == one && b.speaker == other)
                sum += std::max(0.0, std::min(a.end, b.end) - std::max(a.start, b.start));
    return sum;
}

void merge_small_speakers(std::vector<SpeakerTurn>& turns)
{
    std::map<std::string, double> seconds;
    for (const SpeakerTurn& turn : turns)
        seconds[turn.speaker] += seconds_of(turn);
    std::vector<SpeakingTime> speakers;
    double total = 0;
    for (const auto& [label, time] : seconds) {
        speakers.push_back({label, time});
        total += time;
    }
    // The map yields labels in alphabetical order, and a stable sort keeps that order among equal
    // times.
    std::ranges::stable_sort(speakers, std::greater(), &SpeakingTime::seconds);
    if (speakers.size() < 2)
        return;
    // The search begins behind the first speaker, so at least one major speaker remains. As times
    // fall, all from the first small one on are small: of 60, 34 and 6 s the limit is 8 s, and
    // only the third is merged.
    auto small = std::find_if(speakers.begin() + 1, speakers.end(), [&](const SpeakingTime& speaker) {
        return speaker.seconds < LEAST_SHARE * total;
    });
    if (small == speakers.end())
        return;
    log_info(LOG, "[Diarize Native] Post-processing: {} major speakers, {} small speakers to merge",
             small - speakers.begin(), speakers.end() - small);

    // All joins are chosen before any label changes, so each overlap is measured on the same
    // turns. Targets are major speakers only, which rules out chains. Who overlaps with nobody
    // joins the one who speaks most, as max_element() returns the first of equals.
    std::map<std::string, std::string> joins;
    for (auto speaker = small; speaker != speakers.end(); ++speaker)
        joins[speaker->label] =
            std::ranges::max_element(speakers.begin(), small, {}, [&](const SpeakingTime& major) {
                return overlap(turns, speaker->label, major.label);
            })->label;
    for (SpeakerTurn& turn : turns)
        if (auto found = joins.find(turn.speaker); found != joins.end())
            turn.speaker = found->second;
    log_info(LOG, "[Diarize Native] Re-clustering not applicable, merged small speakers: {} → {}",
             speakers.size(), count_speakers(turns));
}

}

std::string speaker_label(int number)
{
    return fmt::format("SPEAKER_{:02}", number);
}

std::size_t count_speakers(const std::vector<SpeakerTurn>& turns)
{
    // The views point into `turns`, which outlives this set.
    std::set<std::string_view> labels;
    for (const SpeakerTurn& turn : turns)
        labels.insert(turn.speaker);
    return labels.size();
}

std::vector<SpeakerTurn> regroup_speakers(std::vector<SpeakerTurn> turns, const VoiceprintOf& voiceprint,
                                          std::optional<int> count)
{
    if (!recluster_by_embeddings(turns, voiceprint, count))
        merge_small_speakers(turns);
    return turns;
}
