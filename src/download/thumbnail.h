// The picture beside a downloaded film, and the file that describes both.
#pragma once

#include <stop_token>

#include "download/download_settings.h"
#include "download/history.h"

// download.json in the download's folder: the record as it was when the film was complete.
Result<> save_download_metadata(const DownloadRecord& record);

// Fetches the picture into the download's folder and notes its path in the history and in download.json.
// Whatever fails is only logged: the film is there.
void fetch_download_thumbnail(DownloadRecord record, const ProxyConfig& proxy, std::stop_token stop);
