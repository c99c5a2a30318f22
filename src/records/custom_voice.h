// Voices that the user has added: a recording each, which speech synthesis imitates.
//
//   <custom voices' folder>/samples.json                     {"en": {"narrator": 1}}, 0 when switched off
//   <custom voices' folder>/<language>/<name>/speaker.mp3    the recording as it was given, of whatever
//   format
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

// Those of the pages' pickers.
inline constexpr std::string_view CUSTOM_VOICE_LANGUAGES[] = {"zh", "zh-TW", "en", "de", "es", "fr", "ja",
                                                              "it", "hu",    "ko", "ru", "fa", "ar", "pl",
                                                              "pt", "cs",    "da", "sv", "el", "tr"};

Json read_custom_voices(); // the list; an empty object when there is none

// The name that a voice goes by from now on: "My Voice #2" becomes "my_voice_2". Nothing when no letter
// stays.
std::optional<std::string> voice_folder_name(const std::string& typed_name);

struct CustomVoice {
    std::string language, name;
    int enabled = 1; // or 0
};
Result<CustomVoice> create_custom_voice(const std::string& name, const std::string& language,
                                        const std::string& source_file, std::optional<std::int32_t> enabled);
Result<CustomVoice> toggle_custom_voice(const std::string& language, const std::string& name);
Result<> delete_custom_voice(const std::string& language, const std::string& name); // also one that is gone
// The file's path.
Result<std::string> custom_voice_audio(const std::string& language, const std::string& name);
