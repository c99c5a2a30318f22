// The cloud's voices for the pages to choose from. The functions are the front-end's commands.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

Result<Json> bytedance_voices(const std::string& token); // as the service tells them
// A short sample, as Base64.
Result<JsonRecord> bytedance_preview(const std::string& token, const std::string& speaker,
                                     std::optional<std::string> language);
