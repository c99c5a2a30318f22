// yt-dlp, the program that knows the video sites.
#pragma once

#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "download/download_settings.h"

// $YTDLP_PATH, else the one built with the program or beside it, else the system's. Searched anew at each
// call.
Result<std::string> locate_ytdlp();

// Its version.
Result<std::string> verify_ytdlp(std::stop_token stop = {});

// One run with the user's proxy and cookies, ready to start.
struct YtdlpRun {
    ProcessOptions process;
    std::string address; // of the film
    // yt-dlp writes its cookies back when it ends, and would undo a sign-out made meanwhile. Each run gets a
    // copy.
    std::unique_ptr<StagingGuard> cookies;
    bool uses_proxy = false;
};
YtdlpRun prepare_ytdlp(const std::string& ytdlp, std::vector<std::string> arguments, const std::string& url,
                       const DownloadSettings& settings);
Result<ChildProcess> start_ytdlp(const YtdlpRun& run);

// The code for what it wrote to its error output.
std::string_view map_ytdlp_error(std::string_view errors, bool uses_proxy = false);
