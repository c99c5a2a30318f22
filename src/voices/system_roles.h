// The library of built-in voices: recordings of speakers that local voices imitate.
//
//   <role folder>/manifest.json
//   <role folder>/<language>/metadata.json     what the language's roles are
//   <role folder>/<language>/<role id>.wav     fetched when somebody wants to hear it
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "net/object_storage.h"

inline constexpr const char* ROLE_AUDIO_LANGUAGES[] = {"zh", "en", "ja", "ko", "de",
                                                       "fr", "es", "it", "pt", "ru"};
// The one of them that fits a language code best: "zh" for "zh-TW", English where there is none.
std::string normalize_language_code(std::string_view code);

std::filesystem::path system_roles_dir();

struct SystemRole {
    std::string id, name, category, category_id, gender, file;
    double duration = 0, quality_score = 0;
    std::string text;
};
Result<> from_json_strict(const Json& value, SystemRole& out);

// Empty when the language's file is missing or damaged.
std::vector<SystemRole> load_role_metadata(const std::string& language);

// All languages have the same roles under names of their own. What is missing in the library is left out.
struct RoleLibrary {
    struct Category {
        std::string id;
        std::map<std::string, std::string> names; // by language
    };
    Json manifest; // null when there is none
    std::vector<Category> categories;
    std::vector<std::pair<std::string, std::vector<SystemRole>>> roles; // of each language
};
RoleLibrary get_system_roles();

// Letters, digits and "_": fit for a path.
bool is_valid_role_id(std::string_view id);

// The recording, if it is here. An empty file is none, and goes.
std::optional<std::filesystem::path> find_cached_role_audio(std::string_view language, std::string_view id);

// The recording, fetched unless it is here. The error text is one for the user; the log tells more.
Result<std::filesystem::path> fetch_role_audio(std::string_view language, std::string_view id,
                                               const S3Client& client = shared_s3_client(),
                                               std::stop_token stop = {});

// Brings the library's index files up to date, once at each start. Only logs, and tells the status below.
void sync_system_role_index(std::stop_token stop, const S3Client& client = shared_s3_client());

// For whoever needs the library where the start could not fetch it: tries again, and waits some seconds.
void await_system_roles(std::stop_token stop = {}, const S3Client& client = shared_s3_client());

// How far that is: "" before it begins, "pending", "syncing", "done", "failed".
void set_sample_sync_status(std::string status);
std::string get_sample_sync_status();
