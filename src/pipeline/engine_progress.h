// Engines tell how far they are in short English texts; the pages want message ids of their own language.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pipeline/step_context.h"

struct EngineMessage {
    std::string_view id;
    std::vector<std::string> params;
};
EngineMessage engine_progress_ui_key(std::string_view text, int percent);

// Shows such a text and percent at the step, as a part of it that the whole run's percent does not know.
void show_engine_progress(const StepContext& context, int percent, std::string_view text);
