// Films fetched by yt-dlp, several at a time. Each has a task, a folder and a record in the history of its
// own; the pages follow it by the event "download-progress".
#pragma once

#include <stop_token>
#include <string>

#include "base/result.h"
#include "download/history.h"

struct DownloadRequest {
    std::string url; // or a message with an address in it
    std::string title;
    std::string thumbnail; // an address; may be empty
    Platform platform = Platform::Unknown;
    std::string format_id; // of the chosen FormatInfo, as are the next two; "best" or "worst" without one
    std::string quality_label;
    std::string format;
    std::string project_id; // whose film this becomes; empty: the download folder of the account
};

// Returns the download's id once yt-dlp runs. `stop` ends the preparations, not the download.
Result<std::string> start_download(DownloadRequest request, std::stop_token stop = {});

// Of downloads by their id, and of looks at a project's address by the project's.
inline constexpr const char* DOWNLOAD_JOB = "download";

// False when no such download runs. Otherwise it has ended on return, and left nothing behind.
bool cancel_download(const std::string& id);

bool is_downloading(const std::string& id); // also while a cancelled one ends

// What yt-dlp was fetching when it ended. The next try for the same project and quality would go on with it.
void remove_unfinished_folder(const DownloadRecord& record);
