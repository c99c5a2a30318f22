// Who says each subtitle line.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "speakers/gender_native.h"
#include "speakers/speaker.h"
#include "speakers/voiceprint.h"
#include "subtitles/srt.h"

SoundSpan span_of(const SrtCue& line);
std::vector<SoundSpan> spans_of(std::span<const SrtCue> lines);

// The label of the turn that shares most time with the line, else of the nearest; "" when there are no turns.
std::vector<std::string> assign_temporal_speakers(std::span<const SrtCue> lines,
                                                  std::span<const SpeakerTurn> turns);

// Gives a line to another speaker where its voice clearly is theirs. `labels`: one for each line, as above.
std::vector<std::string> refine_segment_speakers(std::span<const SrtCue> lines,
                                                 std::span<const SpeakerTurn> turns,
                                                 std::vector<std::string> labels,
                                                 const VoiceprintOf& voiceprint);
