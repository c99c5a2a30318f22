#include "pipeline/voice_groups.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "pipeline/log.h"
#include "speakers/line_speakers.h"

namespace {

struct GenderMark {
    std::string_view text;
    Gender gender;
};
constexpr GenderMark MARKS[] = {{"__FEMALE__", Gender::Female},
                                {"__MALE__", Gender::Male},
                                {"__FEMALE", Gender::Female}, // of lines that were split
                                {"__MALE", Gender::Male}};

VoiceGroup& group_of(std::vector<VoiceGroup>& groups, std::string_view speaker)
{
    auto found = std::ranges::find(groups, speaker, &VoiceGroup::speaker);
    return found != groups.end() ? *found : groups.emplace_back(std::string(speaker));
}

const VoiceGroup* find_group(const std::vector<VoiceGroup>& groups, std::string_view speaker)
{
    auto found = std::ranges::find(groups, speaker, &VoiceGroup::speaker);
    return found == groups.end() ? nullptr : &*found;
}

struct Heard {
    std::vector<SrtCue> male, female, unknown;

    Heard(std::span<const SrtCue> cues, std::span<const Gender> genders)
    {
        for (std::size_t i = 0; i < cues.size(); ++i) {
            Gender gender = i < genders.size() ? genders[i] : Gender::Unknown;
            (gender == Gender::Male ? male : gender == Gender::Female ? female : unknown).push_back(cues[i]);
        }
    }
};

void append(std::vector<SrtCue>& cues, const std::vector<SrtCue>& more)
{
    cues.insert(cues.end(), more.begin(), more.end());
}

// Two groups when both genders say enough, else the one.
void add_separated(std::vector<VoiceGroup>& groups, const VoiceGroup& group, Heard heard, std::size_t enough,
                   std::string_view name)
{
    log_info(PIPELINE_LOG, "[Pipeline] Speaker {} gender: {} male + {} female + {} unknown", group.speaker,
             heard.male.size(), heard.female.size(), heard.unknown.size());
    if (heard.male.size() < enough || heard.female.size() < enough) {
        append(group_of(groups, group.speaker).cues, group.cues);
        return;
    }
    append(heard.male.size() <= heard.female.size() ? heard.male : heard.female, heard.unknown);
    append(group_of(groups, fmt::format("{}__MALE__", name)).cues, heard.male);
    append(group_of(groups, fmt::format("{}__FEMALE__", name)).cues, heard.female);
}

// What the translation left whole of a speaker whose other lines it split.
void join_parts(std::vector<VoiceGroup>& groups, const VoiceGroup& group, Heard heard, bool has_male,
                bool has_female)
{
    std::string male = group.speaker + "__MALE", female = group.speaker + "__FEMALE";
    if (!has_male || !has_female) {
        append(group_of(groups, has_male ? male : female).cues, group.cues);
        return;
    }
    append(heard.male.size() >= heard.female.size() ? heard.male : heard.female, heard.unknown);
    append(group_of(groups, male).cues, heard.male);
    append(group_of(groups, female).cues, heard.female);
}

// What is left of the span between the gaps.
std::vector<SoundSpan> leave_out(const SoundSpan& span, std::vector<SoundSpan> gaps)
{
    constexpr double LEAST = 0.3; // seconds; less is heard as a click
    std::ranges::sort(gaps, {}, &SoundSpan::start);
    gaps.push_back({span.end, span.end});
    std::vector<SoundSpan> parts;
    double from = span.start;
    for (const SoundSpan& gap : gaps) {
        if (const double to = std::min(gap.start, span.end); to - from >= LEAST)
            parts.push_back({from, to});
        from = std::max(from, gap.end);
    }
    return parts;
}

void sort_cues(std::vector<VoiceGroup>& groups)
{
    std::erase_if(groups, [](const VoiceGroup& group) { return group.cues.empty(); });
    for (VoiceGroup& group : groups)
        std::ranges::stable_sort(group.cues, {}, &SrtCue::start);
    std::ranges::stable_sort(groups, {}, [](const VoiceGroup& group) { return group.cues.front().start; });
}

}

std::vector<VoiceGroup> group_by_speaker(std::span<const SrtCue> cues, std::span<const std::string> speakers)
{
    std::vector<VoiceGroup> groups;
    for (std::size_t i = 0; i < cues.size(); ++i)
        if (has_words(cues[i].text))
            group_of(groups, speakers[i].empty() ? UNKNOWN_SPEAKER : speakers[i]).cues.push_back(cues[i]);
    sort_cues(groups);
    return groups;
}

std::vector<SrtCue> telling_lines(std::span<const SrtCue> lines, const std::set<int>& given)
{
    std::vector<SrtCue> heard, other;
    for (const SrtCue& line : lines)
        (given.contains(line.index) ? other : heard).push_back(line);
    return total_seconds(spans_of(other)) > total_seconds(spans_of(heard)) ? other : heard;
}

std::vector<SoundSpan> find_speech(std::string_view speaker, std::span<const VoiceGroup> groups,
                                   std::span<const SpeakerTurn> turns, const std::set<int>& given)
{
    constexpr double ENOUGH = 3; // seconds that tell a voice
    std::vector<SrtCue> own;
    std::vector<SoundSpan> others;
    for (const VoiceGroup& group : groups)
        for (const SrtCue& cue : group.cues)
            if (without_gender(group.speaker) == without_gender(speaker))
                own.push_back(cue);
            else
                others.push_back(span_of(cue));
    std::vector<SoundSpan> alone;
    if (own.empty()) { // the user gave all of them to others
        for (const SpeakerTurn& turn : turns)
            if (turn.speaker == speaker)
                alone.push_back({turn.start, turn.end});
        return alone;
    }

    std::ranges::sort(own, {}, &SrtCue::start);
    const std::vector<SrtCue> telling = telling_lines(own, given);
    const std::vector<std::string> voices = assign_temporal_speakers(telling, turns); // the main one of each
    for (std::size_t i = 0; i < telling.size(); ++i) {
        std::vector<SoundSpan> gaps = others;
        for (const SpeakerTurn& turn : turns)
            if (turn.speaker != voices[i])
                gaps.push_back({turn.start, turn.end});
        std::ranges::move(leave_out(span_of(telling[i]), std::move(gaps)), std::back_inserter(alone));
    }
    return total_seconds(alone) >= ENOUGH ? alone : spans_of(own);
}

double total_seconds(std::span<const SoundSpan> spans)
{
    double total = 0;
    for (const SoundSpan& span : spans)
        total += std::max(span.end - span.start, 0.0);
    return total;
}

std::vector<VoiceGroup> separate_genders(std::vector<VoiceGroup> groups, const GenderEar& listen)
{
    std::vector<VoiceGroup> separated;
    for (const VoiceGroup& group : groups) {
        if (group.has_one_voice || gender_of_label(group.speaker) != Gender::Unknown) {
            append(group_of(separated, group.speaker).cues, group.cues);
            continue;
        }
        Result<std::vector<Gender>> genders = listen(group.cues);
        if (!genders) {
            log_warn(PIPELINE_LOG,
                     "[Pipeline] Per-segment gender detection failed for {}: {} — keeping as-is",
                     group.speaker, genders.error());
            append(group_of(separated, group.speaker).cues, group.cues);
            continue;
        }
        Heard heard(group.cues, *genders);
        bool has_male = find_group(groups, group.speaker + "__MALE");
        bool has_female = find_group(groups, group.speaker + "__FEMALE");
        if (has_male || has_female) {
            join_parts(separated, group, std::move(heard), has_male, has_female);
        } else if (groups.size() == 1) { // whoever searched for speakers may have missed one
            add_separated(separated, group, std::move(heard), 1, "");
        } else {
            auto told = static_cast<double>(heard.male.size() + heard.female.size());
            auto enough = static_cast<std::size_t>(std::max(std::ceil(0.2 * told), 1.0));
            add_separated(separated, group, std::move(heard), enough, group.speaker);
        }
    }
    sort_cues(separated);
    return separated;
}

Gender gender_of_label(std::string_view speaker)
{
    for (const GenderMark& mark : MARKS)
        if (speaker.ends_with(mark.text))
            return mark.gender;
    return Gender::Unknown;
}

std::string_view without_gender(std::string_view speaker)
{
    for (const GenderMark& mark : MARKS)
        if (speaker.ends_with(mark.text))
            return speaker.substr(0, speaker.size() - mark.text.size());
    return speaker;
}
