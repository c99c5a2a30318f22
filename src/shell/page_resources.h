// Small things that pages ask for by name: a sound as an address of its own, the fonts, the profile pictures.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"

// A sound of the user's projects, downloads or voices as a "data:" address. At most 50 MiB.
Result<std::string> read_audio_as_data_url(const std::string& file_path);

std::vector<std::string> list_system_fonts();  // family names, sorted, each once
std::vector<std::string> get_avatar_presets(); // file names
