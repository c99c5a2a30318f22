#pragma once

#include <optional>
#include <string>
#include <string_view>

// A language code by the script of most letters; any text in Latin letters counts as English. Nothing for a
// text without letters of a script that tells.
std::optional<std::string> infer_source_language(std::string_view text);

// False when none of its letters belongs to the script of the language, a code such as "ja" or "zh-CN".
bool is_written_in(std::string_view text, std::string_view language);
