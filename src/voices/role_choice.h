// Which built-in voice a speaker gets who is neither cloned nor given one by the user.
//
// A voice is stored as one text: "en-anna_01" is a built-in role, "en|narrator" a voice of the user's own,
// "__clone__" the speaker's own voice, and what is none of these a voice of the cloud.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"

inline constexpr std::string_view CLONE_VOICE = "__clone__";
bool is_cloud_voice_value(std::string_view voice);

// The best of the language's roles: of this gender and not used yet, else of this gender, else not used yet.
// `gender` is "female", "male" or "unknown"; `used` the voices that other speakers have. May wait some
// seconds for the library.
std::optional<std::string> choose_builtin_role(std::string_view language, std::string_view gender,
                                               std::span<const std::string> used, std::stop_token stop = {});

// "female" or "male"; "" for voices that are no role of the library.
std::string gender_of_role(std::string_view voice);

// The project's settings as they would be with that role for its one voice.
Json with_builtin_role(Json settings, const std::string& voice);
