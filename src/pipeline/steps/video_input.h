// The pictures that subtitles are drawn on, and where they disturb least there.
#pragma once

#include "pipeline/step_context.h"

// The source without its old burned-in subtitles, where they were removed.
fs::path choose_video_input(const StepContext& context);

// "top" or "bottom": as the user decided, else as the picture allows. `otherwise` when that cannot be told.
Result<std::string> choose_subtitle_position(const StepContext& context, const fs::path& video,
                                             const std::string& otherwise);
