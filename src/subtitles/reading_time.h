// How long subtitles stand in a picture: long enough to be read, and no two at once that are not said so.
#pragma once

#include <span>
#include <vector>

#include "subtitles/srt.h"

// The cues with other ends. One that runs a little into the next gives way to it, or the next would hop up
// by a line; people who talk over each other keep their lines.
std::vector<SrtCue> time_for_reading(std::span<const SrtCue> cues);
