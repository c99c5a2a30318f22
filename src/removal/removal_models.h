// The two models of this folder: fetched where they are missing, and for the tools kept for the next request.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <stop_token>
#include <string_view>

#include "removal/subtitle_remover.h"

// A remover of the caller's own. `name` starts the error text: "Subtitle removal model download failed".
Result<SubtitleRemover> load_removal_models(std::string_view name, std::stop_token stop);

// Those kept, each loaded when it is first asked for. Whoever works with one keeps it until the work is done,
// also when it is released in between.
Result<std::shared_ptr<TextDetector>> cached_text_detector(std::string_view name, std::stop_token stop);
Result<std::shared_ptr<Inpainter>> cached_inpainter(std::string_view name, std::stop_token stop);
std::size_t release_cached_removal_models(); // how many there were
