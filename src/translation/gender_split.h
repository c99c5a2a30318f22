// Subtitle lines that a woman and a man share are split before they are translated, so that each part gets a
// voice.
#pragma once

#include <filesystem>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "speakers/gender_native.h"
#include "speakers/speaker.h"
#include "subtitles/gender_split_map.h"
#include "subtitles/srt.h"

struct PresplitPlan {
    std::size_t position = 0;        // of the cue in its list, from 0
    std::vector<double> split_times; // seconds from the start of the media
    std::vector<Gender> genders;     // one more than times
    std::string speaker;             // of the whole line; "UNKNOWN" when nobody knows
};

// For the lines in which the voice's gender changes with the speaker. Listens to `audio`; none when that
// fails.
std::vector<PresplitPlan> detect_gender_for_presplit(std::span<const SrtCue> cues,
                                                     const SpeakerAnalysis& speakers,
                                                     const std::filesystem::path& audio,
                                                     std::stop_token stop);

// The parts, each with its own speaker, such as "SPEAKER_00__FEMALE". The cue alone when its text cannot be
// cut.
std::vector<SrtCue> gender_split_subtitles(const SrtCue& cue, const PresplitPlan& plan);

// One entry of srt/gender_split_map.json, which has `line_count` cues beside it once all lines are split.
Json gender_split_entry(const SrtCue& cue, const PresplitPlan& plan, std::span<const SrtCue> parts,
                        std::size_t line_count);

// The lines as they were before they were split.
std::vector<SrtCue> merge_presplit_children(std::span<const SrtCue> cues, std::span<const CueOrigin> origins);
