// The recording whose voice a project is spoken with, as its settings say.
#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "net/object_storage.h"

// The settings that decide: "voice_clone_mode" (1: the project's own vocals), "custom_ref_audio_path",
// "target_role" ("en-<role id>" built-in, "en|<name>" the user's own) and the language that is spoken.
// Downloads nothing. Nothing usable gives nothing, and a reason in the log.
std::optional<std::filesystem::path> resolve_reference_audio(const std::filesystem::path& project_folder,
                                                             const Json& settings);

// The same, but a built-in role's recording is fetched when it is not here yet.
std::optional<std::filesystem::path> ensure_role_audio(const std::filesystem::path& project_folder,
                                                       const Json& settings,
                                                       const S3Client& client = shared_s3_client(),
                                                       std::stop_token stop = {});
