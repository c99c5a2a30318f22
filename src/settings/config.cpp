#include "settings/config.h"

#include <algorithm>
#include <atomic>
#include <memory>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "base/time.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::config";
constexpr const char* SETTINGS_FILE = "settings.json";

// Any https address serves; a real installation sets its own.
constexpr const char* DEFAULT_BACKEND_URL = "https://service.lumastra.example/lumastra";

constexpr std::string_view PROTECTED_CONFIG_KEYS[] = {
    "base_dir",
    "is_packaged",
    "static_dir",
    "translations_dir",
    "assets_dir",
    "system_roles",
    "custom_vocal_samples",
    "config_dir",
    "log_dir",
    "feedback_dir",
    "error_dir",
    "project_storage_path",
    "models_dir",
    "video_download_path",
    "backend_url",
};

using Values = std::map<std::string, Json, std::less<>>;

struct AppConfig {
    fs::path folder; // fixed, whatever the setting config_dir says
    Values defaults;
    Guarded<Values> values;             // as stored in the settings file
    std::atomic<bool> is_unread = true; // that file: nothing may replace it yet
    bool were_reset = false;            // it was damaged
};

// The source tree while the program runs from a build folder in it, known by what makes it run there.
std::optional<fs::path> source_folder_around(fs::path folder)
{
    for (; folder.has_relative_path(); folder = folder.parent_path())
        if (path_exists(folder / "tools/setup"))
            return folder;
    return {};
}

Values default_values()
{
    std::error_code unknown;
    fs::path folder = fs::read_symlink("/proc/self/exe", unknown).parent_path();
    std::optional<fs::path> source = source_folder_around(folder);
    fs::path base = source.value_or(folder);
    fs::path data = app_data_dir();
    return {
        {"base_dir", base.string()},
        {"is_packaged", !source},
        {"static_dir", (base / "web/static").string()},
        {"translations_dir", (base / "translations").string()},
        {"assets_dir", (base / "assets").string()},
        {"system_roles", (data / "assets/system_roles").string()},
        {"custom_vocal_samples", (data / "assets/custom_samples").string()},
        {"config_dir", (data / "config").string()},
        {"log_dir", (data / "logs").string()},
        {"feedback_dir", (data / "feedback").string()},
        {"error_dir", (data / "errors").string()},
        {"project_storage_path", (data / "projects").string()},
        {"models_dir", (data / "models").string()},
        {"video_download_path", (data / "Downloads").string()},
        {"last_opened_directory", home_folder().value_or("/").string()},
        {"backend_url", DEFAULT_BACKEND_URL},
        {"default_system_language", "en"},
        {"whisper_model", "base"},
        {"tts_model", "fast"},
        {"vocal_separation_engine", "roformer"},
        {"voice_clone_mode", 1},
        {"voice_clone_cross_language", true},
        {"app_theme", "default"},
        {"show_project_type", false},
        {"error_reporting_consent", false},
        {"enable_subtitle_remove", false},
        {"enable_video_dub", false},
        {"enable_video_subtitle", false},
        {"current_user", "unknown"},
    };
}

// So that the next save does not destroy what a user may still want to mend.
void quarantine_settings_file(const fs::path& file)
{
    std::error_code ignored;
    fs::rename(file, fs::path(file).replace_extension("json.corrupted"), ignored);
}

// Nothing when the file was damaged and set aside. Fails when it cannot be read just now.
Result<std::optional<Values>> read_settings(const fs::path& file)
{
    if (is_missing(file))
        return Values();
    Result<std::string> text = read_file(file);
    if (!text && text.error().kind == ErrorKind::Unreadable)
        return std::unexpected(text.error());
    if (text && !is_valid_utf8(*text))
        text = failure("stream did not contain valid UTF-8");
    if (!text) {
        log_warn(LOG, "[Config] Failed to read config, using defaults: {} — {}", file.string(), text.error());
        quarantine_settings_file(file);
        return std::nullopt;
    }
    Result<Json> settings = parse_json(*text);
    if (settings && !settings->is_object())
        settings = failure("invalid type: {}, expected a map", describe_json(*settings));
    if (!settings) {
        log_warn(LOG, "[Config] Invalid config format, using defaults: {} — {}", file.string(),
                 settings.error());
        quarantine_settings_file(file);
        return std::nullopt;
    }
    log_info(LOG, "[Config] Loaded config: {}", file.string());
    return settings->get<Values>();
}

// What was set before the file could be read stays.
Result<> take_stored_values(AppConfig& config)
{
    std::optional<Values> stored = TRY(read_settings(config.folder / SETTINGS_FILE));
    config.were_reset = !stored;
    config.values.with([&](Values& values) { values.merge(std::move(stored).value_or(Values())); });
    config.is_unread = false;
    return {};
}

std::unique_ptr<AppConfig> load_app_config()
{
    auto config = std::make_unique<AppConfig>();
    config->folder = app_data_dir() / "config";
    config->defaults = default_values();
    if (Result<> read = take_stored_values(*config); !read)
        log_warn(LOG, "[Config] The settings cannot be read yet: {}", read.error());
    return config;
}

std::mutex build_lock;
std::atomic<AppConfig*> APP_CONFIG = nullptr; // built once; replaced only by tests

// Every one that was built stays, also while the program ends: a look-up may be reading it.
void build_app_config() // needs build_lock
{
    static auto& built = *new std::vector<std::unique_ptr<AppConfig>>;
    APP_CONFIG = built.emplace_back(load_app_config()).get();
}

AppConfig& app_config()
{
    if (AppConfig* config = APP_CONFIG; config && !config->is_unread)
        return *config;
    std::lock_guard lock(build_lock);
    if (!APP_CONFIG)
        build_app_config();
    else if (APP_CONFIG.load()->is_unread)
        (void)take_stored_values(*APP_CONFIG);
    return *APP_CONFIG;
}

ErrorText refuse_protected(std::string_view key)
{
    log_warn(LOG, "[Config] Protected key '{}' cannot be modified from frontend", key);
    return format_error_text("ERR_PERMISSION_DENIED",
                             "This configuration key is protected and cannot be modified");
}

}

fs::path app_data_dir()
{
    return home_folder().value_or("/") / "lumastra";
}

void ensure_app_config()
{
    app_config();
}

Json get_config_value(std::string_view key)
{
    std::string variable = "LUMASTRA_" + to_upper(key);
    if (auto value = environment_variable(variable.c_str())) {
        log_debug(LOG, "[Config] Environment variable override: {} = <redacted>", variable);
        return *value;
    }
    const AppConfig& config = app_config();
    Json value = config.values.read([&](const Values& values) -> Json {
        auto stored = values.find(key);
        return stored == values.end() ? "" : stored->second;
    });
    if (value != "")
        return value;
    auto preset = config.defaults.find(key);
    return preset == config.defaults.end() ? nullptr : preset->second;
}

std::string get_config_string(std::string_view key)
{
    Json value = get_config_value(key);
    return value.is_string() ? value.get<std::string>() : "";
}

std::string get_backend_url()
{
    constexpr std::string_view INSECURE = "http://";
    std::string url = get_config_string("backend_url");
    if (!url.starts_with(INSECURE))
        return url;
    log_warn(LOG, "[Config] backend_url uses insecure HTTP, upgrading to HTTPS: {}", url);
    return "https://" + url.substr(INSECURE.size());
}

Result<> set_config_value(std::string_view key, Json value)
{
    app_config().values.with(
        [&](Values& values) { values.insert_or_assign(std::string(key), std::move(value)); });
    return save_config_file();
}

Result<> save_config_file()
{
    const AppConfig& config = app_config();
    if (config.is_unread)
        return failure("The settings file cannot be read, so it is not replaced");
    std::error_code error;
    fs::create_directories(config.folder, error);
    if (error)
        return failure("Failed to create config directory: {}", system_error(error));
    fs::path file = config.folder / SETTINGS_FILE;
    // Held until the file is in place, so that a later change cannot be overtaken by an earlier save.
    return config.values.read([&](const Values& values) -> Result<> {
        StagingGuard staged(staging_path_beside(file, "tmp"));
        Result<> written = write_file(staged.path(), pretty_json_text(Json(values)));
        if (written)
            written = flush_to_disk(staged.path());
        if (!written)
            return failure("Failed to write temp config: {}", written.error());
        fs::rename(staged.path(), file, error);
        if (error)
            return failure("Failed to replace config file: {}", system_error(error));
        return {};
    });
}

bool is_config_key_writable(std::string_view key)
{
    return std::ranges::find(PROTECTED_CONFIG_KEYS, key) == std::end(PROTECTED_CONFIG_KEYS);
}

std::string sanitize_user_folder_name(std::string_view user)
{
    using namespace std::string_view_literals;
    std::string name = replace_all(std::string(user), "@", "_at_");
    for (char& byte : name)
        if ("/:\\\0"sv.contains(byte))
            byte = '_';
    return name == "." || name == ".." ? "_" : name;
}

std::string user_folder_name(std::string_view user)
{
    if (user.empty() || user == "unknown")
        return "guest";
    std::string name = sanitize_user_folder_name(user);
    // An e-mail address that was typed in other letter case is still the same account.
    fs::path users = app_data_dir() / "users";
    if (!path_exists(users / name))
        for (const fs::path& folder : folder_entries(users))
            if (std::string existing = folder.filename(); to_lower(existing) == to_lower(name))
                return existing;
    return name;
}

fs::path current_user_dir()
{
    return app_data_dir() / "users" / user_folder_name(get_config_string("current_user"));
}

UserFolders user_folders(std::string_view user)
{
    std::string name = user_folder_name(user);
    fs::path home = app_data_dir() / "users" / name;
    Json chosen = app_config().values.read([&](const Values& values) -> Json {
        auto users = values.find("users");
        return users == values.end() ? nullptr : member_or<Json>(users->second, name, nullptr);
    });
    auto folder = [&](const char* key, const char* usual) {
        std::string own_choice = member_or(chosen, key, "");
        return own_choice.empty() ? home / usual : fs::path(own_choice);
    };
    return {home, folder("project_storage_path", "projects"), folder("download_storage_path", "downloads")};
}

fs::path user_project_storage_path()
{
    return user_folders(get_config_string("current_user")).projects;
}

fs::path user_download_storage_path()
{
    return user_folders(get_config_string("current_user")).downloads;
}

Result<> set_config(const std::string& key, const Json& value)
{
    if (!is_config_key_writable(key))
        return std::unexpected(refuse_protected(key));
    return set_config_value(key, value);
}

Result<> set_config_batch(const Json& updates)
{
    if (!updates.is_object())
        return coded_failure("ERR_PERMISSION_DENIED", "Invalid configuration format");
    for (const auto& [key, value] : updates.items())
        if (!is_config_key_writable(key))
            return std::unexpected(refuse_protected(key));

    Guarded<Values>& stored = app_config().values;
    Values before = stored.with([&](Values& values) {
        Values copy = values;
        for (const auto& [key, value] : updates.items())
            values.insert_or_assign(key, value);
        return copy;
    });
    Result<> saved = save_config_file();
    if (saved)
        return saved;
    log_error(LOG, "[Config] Config save failed, rolling back in-memory state: {}", saved.error());
    // Only this batch's keys: another change may have landed since.
    stored.with([&](Values& values) {
        for (const auto& [key, value] : updates.items()) {
            values.erase(key);
            if (auto old = before.find(key); old != before.end())
                values.insert(*old);
        }
    });
    return saved;
}

Json all_config_values()
{
    const AppConfig& config = app_config();
    Values all = config.values.copy();
    all.insert(config.defaults.begin(), config.defaults.end());
    all.insert_or_assign("project_storage_path", user_project_storage_path().string());
    if (config.were_reset)
        all.insert_or_assign("settings_were_reset", true);
    return all;
}

void reload_app_config()
{
    std::lock_guard lock(build_lock);
    build_app_config();
}
