// The cloud's voices for the pages to choose from.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

Result<Json> bytedance_voices(const std::string& token); // as the service tells them
// A short sample, as MP3.
Result<std::string> bytedance_preview(const std::string& token, const std::string& speaker,
                                      std::optional<std::string> language);
