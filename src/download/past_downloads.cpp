#include "download/past_downloads.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "download/downloads.h"
#include "download/ytdlp.h"
#include "projects/project.h"
#include "settings/config.h"
#include "shell/window_shell.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::download";

// A record may name any folder; only what lies below the account's download folder is deleted.
Result<> delete_download_folder(const fs::path& folder)
{
    std::error_code error;
    if (fs::file_type type = fs::symlink_status(folder, error).type(); type == fs::file_type::symlink)
        return coded_failure("ERR_PERMISSION_DENIED", "Download directory is a symlink — refusing to delete");
    else if (error || type == fs::file_type::not_found)
        return {};
    fs::path root = fs::canonical(user_download_storage_path(), error);
    if (error)
        return failure("Cannot verify storage root: {}", system_error(error));
    fs::path resolved = fs::canonical(folder, error);
    if (error)
        return failure("Cannot verify download directory: {}", system_error(error));
    if (resolved == root || !is_inside(root, resolved))
        return coded_failure("ERR_PERMISSION_DENIED", "Download directory escapes storage root");
    log_info(LOG, "[Download] Deleting download directory: {}", resolved.string());
    if (fs::remove_all(resolved, error); error)
        log_warn(LOG, "[Download] Failed to delete dir {}: {}", resolved.string(), error.message());
    return {};
}

// Gives the records that were still at work when the program ended.
Result<std::vector<DownloadRecord>> mark_interrupted_downloads()
{
    std::vector<DownloadRecord> interrupted;
    Result<> changed = change_download_history([&](std::vector<DownloadRecord>& records) {
        for (DownloadRecord& record : records)
            if (record.status == DownloadStatus::Downloading && !is_downloading(record.id)) {
                record.status = DownloadStatus::Interrupted;
                interrupted.push_back(record);
            }
        return !interrupted.empty();
    });
    if (changed)
        return interrupted;
    log_warn(LOG, "[Download] Failed to repair interrupted records: {}", changed.error());
    return std::unexpected(changed.error());
}

}

Result<std::vector<DownloadRecord>> get_download_history(WindowShell& shell)
{
    (void)mark_interrupted_downloads();
    std::vector<DownloadRecord> records = TRY(load_download_history());
    for (const DownloadRecord& record : records) {
        if (!record.thumbnail_path.empty())
            shell.allow_directory(fs::path(record.thumbnail_path).parent_path(), false);
        if (!record.download_dir.empty())
            shell.allow_directory(record.download_dir, true);
    }
    return records;
}

Result<bool> delete_download_record(const std::string& id)
{
    if (is_downloading(id)) {
        log_info(LOG, "[Download] Download {} still active, cancelling before delete", id);
        cancel_download(id);
    }
    std::vector<DownloadRecord> records = TRY(load_download_history());
    auto found = std::ranges::find(records, id, &DownloadRecord::id);
    if (found == records.end())
        return false;
    if (!found->download_dir.empty())
        TRY(delete_download_folder(found->download_dir));
    TRY(change_download_history([&](std::vector<DownloadRecord>& current) {
        std::erase_if(current, [&](const DownloadRecord& record) { return record.id == id; });
        return true;
    }));
    return true;
}

void recover_interrupted_downloads()
{
    auto interrupted = mark_interrupted_downloads().value_or(std::vector<DownloadRecord>{});
    for (const auto& project : list_project_records(ProjectType::VideoDownload)) {
        // The project's next try goes on with what is there.
        std::erase_if(interrupted, [&](const DownloadRecord& record) {
            return record.id == member_or(*project, "download_id", "");
        });
        if (is_downloading(member_or(*project, "download_id", "")) ||
            !is_work_interrupted(member_or(*project, "id", "")))
            continue;
        store_project_fields_surely(
            member_or(*project, "id", ""),
            {{"status", ProjectStatus::Failed}, {"error_message", "[ERR_DOWNLOAD_INTERRUPTED]"}});
    }
    for (const DownloadRecord& record : interrupted)
        remove_unfinished_folder(record);
}
