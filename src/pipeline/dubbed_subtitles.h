// The subtitles in the target language as they belong under the film.
#pragma once

#include <filesystem>
#include <vector>

#include "base/result.h"
#include "subtitles/srt.h"

// With a dub: what it says, at the times when it is heard, also where the translation was edited since. A
// line that got no speech keeps its own times. Without a dub: the translation, else the recognised text.
Result<std::vector<SrtCue>> pick_burn_subtitles(const std::filesystem::path& project_dir, bool has_dub);
