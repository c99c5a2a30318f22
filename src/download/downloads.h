// Films fetched by yt-dlp, several at a time. Each has a task, a folder and a record in the history of its
// own; the pages follow it by the event "download-progress".
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "download/history.h"

class WindowShell;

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

// Returns the download's id once yt-dlp runs.
Result<std::string> start_download(DownloadRequest request);

// False when no such download runs. Otherwise it has ended on return, and left nothing behind.
bool cancel_download(const std::string& id);

// Records of downloads that ended with the program are marked as interrupted. Lets pages load the films and
// pictures.
Result<std::vector<DownloadRecord>> get_download_history(WindowShell& shell);

// Also deletes the download's folder, when it lies below the download folder of the account. False when the
// history does not hold the id.
Result<bool> delete_download_record(const std::string& id);

// Once, at the start of the program: what was under way when it ended can be fetched again.
void recover_interrupted_downloads();
