// Cutting subtitle lines where the speaker changes, so that each has one voice.
#pragma once

#include <span>
#include <vector>

#include "speakers/line_alignment.h"
#include "speakers/speaker.h"
#include "subtitles/srt.h"

// All lines, counted anew. A line of which it is not clear what who says stays whole. `spans` as
// align_chunks_to_lines() gives them.
std::vector<SrtCue> split_lines_at_speaker_changes(std::span<const SrtCue> lines,
                                                   std::span<const std::vector<SpokenSpan>> spans,
                                                   std::span<const SpeakerTurn> turns);
