#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/tasks.h"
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
    std::vector<std::string> files;
    for (const char* language : ROLE_AUDIO_LANGUAGES)
        files.push_back(fmt::format("{}/metadata.json", language));
    files.emplace_back("manifest.json"); // last: it tells that the others have been there
    const fs::path folder = system_roles_dir();
    if (!client.configured())
        log_warn(LOG, "[RoleSync] The object storage is not configured");
    else
        for (const std::string& file : files) {
            Result<> synced = sync_file(client, folder / file, "system_roles/" + file, stop);
            if (synced)
                continue;
            log_warn(LOG, "[RoleSync] Failed to sync {}: {}", file, synced.error());
            if (stop.stop_requested() || synced.error().kind == ErrorKind::Passing)
                break; // without a network the others would take as long to fail
        }
    if (path_exists(folder / "manifest.json")) {
        set_sample_sync_status("done");
        log_info(LOG, "[RoleSync] Role index sync completed");
    } else {
        set_sample_sync_status("failed");
        log_error(LOG, "[RoleSync] No manifest at {} — role library unavailable", folder.string());
    }
}

void await_system_roles(std::stop_token stop, const S3Client& client)
{
    using namespace std::chrono_literals;
    constexpr auto PATIENCE = 5s; // a few small files
    if (path_exists(system_roles_dir() / "manifest.json"))
        return;
    const std::string last = sync_status.with(
        [](std::string& status) { return std::exchange(status, status == "failed" ? "pending" : status); });
    if (last == "failed")
        background_tasks().spawn("roles-syncer", [&client](std::stop_token ends) {
            sync_system_role_index(std::move(ends), client);
        });
    auto is_at_work = [] {
        const std::string status = get_sample_sync_status();
        return status == "pending" || status == "syncing";
    };
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (is_at_work() && std::chrono::steady_clock::now() < end && wait_for(stop, 50ms))
        continue;
}

void set_sample_sync_status(std::string status)
{
    sync_status.set(std::move(status));
}

std::string get_sample_sync_status()
{
    return sync_status.copy();
}
