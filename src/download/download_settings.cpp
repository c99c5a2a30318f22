#include "download/download_settings.h"

#include <mutex>

#include "base/error_text.h"
#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "shell/known_folders.h"

namespace {

constexpr const char* LOG = "download_core::settings";
std::mutex settings_lock; // held by every writer from its load to its store

Result<fs::path> settings_path()
{
    std::optional<fs::path> folder = download_records_folder();
    if (!folder)
        return download_error("ERR_SETTINGS_LOAD_FAILED");
    return *folder / "download_settings.json";
}

DownloadSettings default_settings()
{
    std::optional<fs::path> downloads = known_folder("download");
    return {.download_path = downloads ? replace_invalid_utf8(downloads->string()) : "."};
}

Result<ProxyConfig> read_proxy(const Json& value)
{
    ProxyConfig proxy;
    proxy.enabled = TRY(required_member<bool>(value, "enabled"));
    proxy.http_proxy = TRY(optional_member<std::string>(value, "http_proxy"));
    proxy.socks_proxy = TRY(optional_member<std::string>(value, "socks_proxy"));
    return proxy;
}

Result<CookiesSource> read_cookies_source(const Json& value)
{
    std::string type = TRY(required_member<std::string>(value, "type"));
    if (type != "browser" && type != "file")
        return failure("unknown variant `{}`, expected `browser` or `file`", type);
    CookiesSource source{type == "browser" ? CookiesSource::Browser : CookiesSource::File, ""};
    source.value = TRY(required_member<std::string>(value, type == "browser" ? "browser" : "path"));
    return source;
}

JsonRecord json_of(const std::optional<CookiesSource>& source)
{
    if (!source)
        return nullptr;
    if (source->kind == CookiesSource::Browser)
        return {{"type", "browser"}, {"browser", source->value}};
    return {{"type", "file"}, {"path", source->value}};
}

Result<DownloadSettings> read_settings_file(const fs::path& file)
{
    Json value = TRY(read_json_file(file, RepeatedKeys::Refuse));
    return read_json_as<DownloadSettings>(value);
}

// Needs the lock. A damaged file is kept under another name; one that cannot be read just now stays.
Result<> write_settings(const DownloadSettings& settings)
{
    fs::path file = TRY(settings_path());
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (error) {
        log_error(LOG, "[Settings] failed to create config dir {}: {}", file.parent_path(), error.message());
        return download_error("ERR_SETTINGS_SAVE_FAILED");
    }
    if (Result<DownloadSettings> old = read_settings_file(file); !old && !is_missing(file)) {
        if (old.error().kind == ErrorKind::Unreadable) {
            log_error(LOG, "[Settings] {} cannot be read, so it is not replaced: {}", file, old.error());
            return download_error("ERR_SETTINGS_SAVE_FAILED");
        }
        move_aside(file);
    }
    // Proxy addresses may hold a password.
    if (Result<> written = write_user_file(file, pretty_json_text(json_of(settings)), 0600); !written) {
        log_error(LOG, "[Settings] failed to write {}: {}", file, written.error());
        return download_error("ERR_SETTINGS_SAVE_FAILED", written.error().kind);
    }
    return {};
}

}

Result<> from_json_strict(const Json& value, DownloadSettings& out)
{
    out.download_path = TRY(required_member<std::string>(value, "download_path"));
    Json proxy = TRY(required_member<Json>(value, "proxy"));
    out.proxy = TRY(read_proxy(proxy));
    out.theme = TRY(required_member<std::string>(value, "theme"));
    if (out.theme != "light" && out.theme != "dark" && out.theme != "system")
        return failure("unknown variant `{}`, expected one of `light`, `dark`, `system`", out.theme);
    out.auto_check_update = TRY(required_member<bool>(value, "auto_check_update"));
    out.cookies_source.reset();
    if (std::optional<Json> source = TRY(optional_member<Json>(value, "cookies_source")))
        out.cookies_source = TRY(read_cookies_source(*source));
    return {};
}

JsonRecord json_of(const DownloadSettings& settings)
{
    return {
        {"download_path", settings.download_path},
        {"proxy",
         {{"enabled", settings.proxy.enabled},
          {"http_proxy", or_null(settings.proxy.http_proxy)},
          {"socks_proxy", or_null(settings.proxy.socks_proxy)}}},
        {"theme", settings.theme},
        {"auto_check_update", settings.auto_check_update},
        {"cookies_source", json_of(settings.cookies_source)},
    };
}

Result<DownloadSettings> load_download_settings()
{
    fs::path file = TRY(settings_path());
    if (is_missing(file))
        return default_settings();
    Result<DownloadSettings> settings = read_settings_file(file);
    if (settings)
        return settings;
    log_error(LOG, "[Settings] failed to read {}: {}", file, settings.error());
    if (settings.error().kind == ErrorKind::Unreadable)
        return coded_failure(ErrorKind::Unreadable, "ERR_INTERNAL", "{} could not be read", file.string());
    return download_error("ERR_SETTINGS_LOAD_FAILED");
}

Result<> store_download_settings(const DownloadSettings& settings)
{
    std::lock_guard lock(settings_lock);
    return write_settings(settings);
}

Result<> change_download_settings(const std::function<bool(DownloadSettings&)>& change)
{
    std::lock_guard lock(settings_lock);
    DownloadSettings settings = TRY(load_download_settings());
    return change(settings) ? write_settings(settings) : Result<>{};
}

std::optional<fs::path> download_records_folder()
{
    if (auto chosen = environment_variable("XDG_CONFIG_HOME"); chosen && fs::path(*chosen).is_absolute())
        return fs::path(*chosen) / "lumastra";
    if (std::optional<fs::path> home = home_folder())
        return *home / ".config/lumastra";
    return {};
}

std::unexpected<ErrorText> download_error(std::string_view code, ErrorKind kind)
{
    return failure(kind, "[{}]", code);
}
