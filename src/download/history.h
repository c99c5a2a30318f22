// What the user has downloaded: one list for all accounts in download_history.json, the newest first.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

enum class DownloadStatus {
    Downloading,
    Completed,
    Failed,
    Cancelled,
    Interrupted, // the program ended first
};
std::string_view name_of(DownloadStatus status); // "downloading", ...

enum class Platform { YouTube, TikTok, Douyin, Twitter, Instagram, Bilibili, Unknown };
std::string_view name_of(Platform platform);          // "youtube", ...
Platform platform_named(std::string_view lower_case); // Unknown for any other text

struct DownloadRecord {
    std::string id; // a random UUID
    std::string url;
    std::string title;
    std::string thumbnail; // its address; may be empty
    std::string thumbnail_path;
    Platform platform = Platform::Unknown;
    std::string quality;
    std::string format;
    std::string file_path;    // empty until yt-dlp names the file
    std::string download_dir; // this download's own folder
    std::uint64_t file_size = 0;
    std::int64_t downloaded_at = 0; // the start, in seconds since 1970
    DownloadStatus status = DownloadStatus::Completed;
    double percent = 0;
    double speed = 0; // bytes a second
    double eta = 0;   // seconds
};
Result<> from_json_strict(const Json& value, DownloadRecord& out);
JsonRecord json_of(const DownloadRecord& record);

// One damaged record fails the whole list; the file stays as it is.
Result<std::vector<DownloadRecord>> load_download_history();
// Loads, changes and saves; false from `change` leaves the file as it is. Changes wait for each other.
Result<> change_download_history(const std::function<bool(std::vector<DownloadRecord>&)>& change);
// The same for one download; nothing happens when the list does not hold it.
Result<> change_download_record(std::string_view id, const std::function<void(DownloadRecord&)>& change);
// Empties the list, whatever the file holds.
Result<> clear_download_history();

// Once, at the start of the program: the records' paths follow when the user's files move at a sign-in.
void keep_download_history_in_step();
