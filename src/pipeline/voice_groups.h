// The lines of a dub, by the voice that speaks them.
#pragma once

#include <functional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "speakers/gender_native.h"
#include "speakers/speaker.h"
#include "subtitles/srt.h"

struct VoiceGroup {
    std::string speaker;
    std::vector<SrtCue> cues;   // by their start; none without words
    bool has_one_voice = false; // for all of them, whatever they sound like
};

inline constexpr std::string_view UNKNOWN_SPEAKER = "UNKNOWN";

// `speakers`: one label for each cue; an empty one is UNKNOWN_SPEAKER. Who speaks first comes first, so that
// voices are given out alike at each run.
std::vector<VoiceGroup> group_by_speaker(std::span<const SrtCue> cues, std::span<const std::string> speakers);

// The lines by which a speaker's voice is known: those heard as theirs or, where they are more, those that
// the user has given them. `given` holds the indices of such cues, of all speakers.
std::vector<SrtCue> telling_lines(std::span<const SrtCue> lines, const std::set<int>& given);

// Where a speaker is heard: in these lines, and without what others say meanwhile, as far as enough remains.
// The turns tell of that; whose they were taken for does not matter.
std::vector<SoundSpan> find_speech(std::string_view speaker, std::span<const VoiceGroup> groups,
                                   std::span<const SpeakerTurn> turns, const std::set<int>& given = {});
double total_seconds(std::span<const SoundSpan> spans);

// A built-in voice has one gender. Speakers who were heard with two become two groups, "SPEAKER_00__MALE__"
// and "SPEAKER_00__FEMALE__"; lines that the translation did not split join the parts that it made. `listen`
// gives one gender for each cue; when it fails, a group stays as it is.
using GenderEar = std::function<Result<std::vector<Gender>>(std::span<const SrtCue> cues)>;
std::vector<VoiceGroup> separate_genders(std::vector<VoiceGroup> groups, const GenderEar& listen);

// Of the labels made there and by the translation; unknown for real speakers.
Gender gender_of_label(std::string_view speaker);
std::string_view without_gender(std::string_view speaker); // "SPEAKER_00"
