// Downloads that have ended, one way or another: listed, deleted, made good after a crash.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "download/history.h"

class WindowShell;

// Records of downloads that ended with the program are marked as interrupted. Lets pages load the films and
// pictures.
Result<std::vector<DownloadRecord>> get_download_history(WindowShell& shell);

// Also deletes the download's folder, when it lies below the download folder of the account. False when the
// history does not hold the id.
Result<bool> delete_download_record(const std::string& id);

// Once, at the start of the program: what was under way when it ended can be fetched again.
void recover_interrupted_downloads();
