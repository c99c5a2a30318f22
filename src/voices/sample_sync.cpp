#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "voices/system_roles.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::sample_sync";

Guarded<std::string> sync_status;

// 0 when the storage does not say.
Result<std::uint64_t> remote_size(const S3Client& client, const std::string& key, std::stop_token stop)
{
    static const HttpClient quick({.total = std::chrono::seconds(30)});
    HttpRequest head = client.request("HEAD", key);
    head.stop = std::move(stop);
    HttpResponse reply = TRY(quick.send(head));
    if (!reply.ok())
        return failure("{}", s3_error_text(reply));
    return parse_number<std::uint64_t>(reply.header("content-length").value_or("")).value_or(0);
}

// The size alone tells whether a file is the newest.
Result<> sync_file(const S3Client& client, const fs::path& file, const std::string& key, std::stop_token stop)
{
    const std::uint64_t size = TRY(remote_size(client, key, stop));
    std::error_code error;
    if (fs::file_size(file, error) == size && !error) {
        log_info(LOG, "[RoleSync] {} is up to date", file.string());
        return {};
    }
    std::string bytes =
        TRY(client.read_object(key, nullptr, std::numeric_limits<std::uint64_t>::max(), stop));
    fs::create_directories(file.parent_path(), error);
    if (error)
        return failure("Failed to create directory: {}", error.message());
    TRY(write_file_atomic(file, bytes));
    log_info(LOG, "[RoleSync] Updated {}", file.string());
    return {};
}

}

void sync_system_role_index(std::stop_token stop, const S3Client& client)
{
    set_sample_sync_status("syncing");
    std::vector<std::string> files = {"manifest.json"};
    for (const char* language : ROLE_AUDIO_LANGUAGES)
        files.push_back(fmt::format("{}/metadata.json", language));
    const fs::path folder = system_roles_dir();
    if (!client.configured())
        log_warn(LOG, "[RoleSync] The object storage is not configured");
    else
        for (const std::string& file : files)
            if (!stop.stop_requested())
                if (Result<> synced = sync_file(client, folder / file, "system_roles/" + file, stop); !synced)
                    log_warn(LOG, "[RoleSync] Failed to sync {}: {}", file, synced.error());
    if (path_exists(folder / "manifest.json")) {
        set_sample_sync_status("done");
        log_info(LOG, "[RoleSync] Role index sync completed");
    } else {
        set_sample_sync_status("failed");
        log_error(LOG, "[RoleSync] No manifest at {} — role library unavailable", folder.string());
    }
}

void set_sample_sync_status(std::string status)
{
    sync_status.set(std::move(status));
}

std::string get_sample_sync_status()
{
    return sync_status.copy();
}
