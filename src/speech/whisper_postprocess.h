// Whisper invents text where nobody speaks, and gives segments that are too long for one subtitle.
#pragma once

#include <vector>

#include "speech/timed_segment.h"

// Removes captions of noise, and of text that repeats without end all but its beginning. If in doubt, a line
// stays.
std::vector<TimedSegment> filter_hallucinations(const std::vector<TimedSegment>& segments);

std::vector<TimedSegment> split_long_segments(const std::vector<TimedSegment>& segments);
