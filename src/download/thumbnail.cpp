#include "download/thumbnail.h"

#include "base/log.h"
#include "base/time.h"
#include "download/proxy.h"
#include "net/http.h"

namespace {

constexpr const char* LOG = "download_core::download";

std::string_view extension_for(std::string_view content_type)
{
    for (std::string_view kind : {"webp", "png", "gif"})
        if (content_type.contains(kind))
            return kind;
    return "jpg";
}

struct Picture {
    std::string bytes, content_type;
};

Result<Picture> fetch_thumbnail_bytes(const std::string& url, const ProxyConfig& proxy, std::stop_token stop)
{
    using namespace std::chrono_literals;
    HttpClient client({.connect = 10s, .total = 30s});
    if (std::string address = choose_thumbnail_proxy(proxy); !address.empty())
        client.set_proxy(address);
    Result<HttpResponse> response = client.send({.url = url, .stop = std::move(stop)});
    if (!response)
        return failure("Thumbnail request failed");
    if (response->status >= 400)
        return failure("Thumbnail request returned an error status");
    return Picture{std::move(response->body), response->header("content-type").value_or("")};
}

Result<fs::path> save_thumbnail(const DownloadRecord& record, const ProxyConfig& proxy, std::stop_token stop)
{
    Picture picture = TRY(fetch_thumbnail_bytes(record.thumbnail, proxy, std::move(stop)));
    fs::path file =
        fs::path(record.download_dir) / fmt::format("thumbnail.{}", extension_for(picture.content_type));
    if (!write_file_atomic(file, picture.bytes))
        return failure("Failed to write thumbnail file");
    return file;
}

}

Result<> save_download_metadata(const DownloadRecord& record)
{
    fs::path file = fs::path(record.download_dir) / "download.json";
    JsonRecord metadata{
        {"id", record.id},
        {"url", record.url},
        {"title", record.title},
        {"thumbnail_url", record.thumbnail},
        {"thumbnail_path", record.thumbnail_path},
        {"platform", name_of(record.platform)},
        {"quality", record.quality},
        {"format", record.format},
        {"video_path", record.file_path},
        {"file_size", record.file_size},
        {"downloaded_at", record.downloaded_at},
    };
    // An address may hold a password.
    if (Result<> written = write_file_atomic(file, pretty_json_text(metadata), 0600); !written)
        return failure("Failed to write metadata to {}: {}", file.string(), written.error());
    log_info(LOG, "[Download] Metadata saved to {}", file.string());
    return {};
}

void fetch_download_thumbnail(DownloadRecord record, const ProxyConfig& proxy, std::stop_token stop)
{
    Result<fs::path> file = save_thumbnail(record, proxy, std::move(stop));
    if (!file) {
        log_warn(LOG, "[Download] Failed to download thumbnail: {}", file.error());
        return;
    }
    log_info(LOG, "[Download] Thumbnail saved to: {}", file->string());
    record.thumbnail_path = file->string();
    if (auto changed = change_download_record(
            record.id, [&](DownloadRecord& stored) { stored.thumbnail_path = record.thumbnail_path; });
        !changed)
        log_error(LOG, "[Download] Failed to update thumbnail in history: {}", changed.error());
    if (auto saved = save_download_metadata(record); !saved)
        log_error(LOG, "[Download] Failed to update metadata thumbnail: {}", saved.error());
}
