// How films are fetched: the user's proxy, and whose cookies yt-dlp shows to the sites.
//
// Kept in download_settings.json in the user's folder for configurations. Read anew whenever a value is
// needed, so that a change counts for the very next download.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/files.h"
#include "base/json.h"

struct ProxyConfig {
    bool enabled = false;
    std::optional<std::string> http_proxy, socks_proxy; // as the user typed them
};

struct CookiesSource {
    enum Kind { Browser, File } kind = File;
    std::string value; // the browser's name or the file's path

    bool operator==(const CookiesSource&) const = default;
};

struct DownloadSettings {
    std::string download_path; // shown to the user; downloads go to their project or the account's folder
    ProxyConfig proxy;
    std::string theme = "system";
    bool auto_check_update = true;
    std::optional<CookiesSource> cookies_source;
};
Result<> from_json_strict(const Json& value, DownloadSettings& out);
JsonRecord json_of(const DownloadSettings& settings);

// The defaults when nothing is stored. "[ERR_SETTINGS_LOAD_FAILED]" says that what is stored is damaged, and
// may be replaced; another error, that it cannot be read just now.
Result<DownloadSettings> load_download_settings();
// Replaces the whole record.
Result<> store_download_settings(const DownloadSettings& settings);
// Loads, changes and stores; false from `change` leaves the file as it is. Changes wait for each other.
Result<> change_download_settings(const std::function<bool(DownloadSettings&)>& change);

// Where this folder's records lie: $XDG_CONFIG_HOME/lumastra, looked up anew at each call.
std::optional<fs::path> download_records_folder();

// `return download_error("ERR_DOWNLOAD_YTDLP_FAILED");` The pages have the words.
std::unexpected<ErrorText> download_error(std::string_view code, ErrorKind kind = ErrorKind::Other);
