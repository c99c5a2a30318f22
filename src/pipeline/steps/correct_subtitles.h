#pragma once

#include <span>
#include <string_view>

#include "pipeline/step_context.h"
#include "subtitles/srt.h"

// "ja", "ko", "zh" or "en", by the script of the first lines.
std::string_view detect_subtitle_language(std::span<const SrtCue> cues);

// The recognised lines of a remix, in place: by the last step that needs the words as they were heard. What
// the user makes of them later is never reworded, so the record says false until it is done.
inline constexpr const char* LINES_CORRECTED = "lines_corrected";
Result<> correct_remix_lines(const StepContext& context);
