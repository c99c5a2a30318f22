// The settings that every subject reads. A value comes from the environment (LUMASTRA_<KEY>), else from
// config/settings.json in the data folder, else from the built-in defaults.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "base/json.h"
#include "base/result.h"

// The one folder below which all files of the program live: <home>/lumastra. Not created here.
std::filesystem::path app_data_dir();

// Reads the settings on the first call. The look-ups below call it themselves.
void ensure_app_config();

// Never fails; a key known nowhere gives null. An override from the environment is always a string.
Json get_config_value(std::string_view key);
std::string get_config_string(std::string_view key); // "" for anything but a string

// The address of the maker's service, always with https.
std::string get_backend_url();

// Stores and saves one value. When saving fails the value stays in force in memory.
Result<> set_config_value(std::string_view key, Json value);
Result<> save_config_file();
// What the front-end must not change: the folders, the packaging flag, the service's address.
bool is_config_key_writable(std::string_view key);

// A user's folder below "users": "@" becomes "_at_", what no path part may hold "_"; nobody is "guest".
std::string sanitize_user_folder_name(std::string_view user);
std::string user_folder_name(std::string_view user);
std::filesystem::path current_user_dir();           // <data folder>/users/<the current user's folder>
std::filesystem::path user_project_storage_path();  // the user's own choice, else "projects" in that folder
std::filesystem::path user_download_storage_path(); // the same for "downloads"

// The same places of any user.
struct UserFolders {
    std::filesystem::path home, projects, downloads;
};
UserFolders user_folders(std::string_view user);

// The front-end's commands.
Result<> set_config(const std::string& key, const Json& value);
Result<> set_config_batch(const Json& updates); // all or nothing
// Defaults overlaid by what is stored. "settings_were_reset" when the settings file was found damaged.
Json all_config_values();

// For tests: forgets what was read, so that the next look-up reads the files of another home folder.
void reload_app_config();
