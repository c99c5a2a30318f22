#include "download/history.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "account/user_data.h"
#include "base/log.h"
#include "base/text.h"
#include "download/download_settings.h"

namespace {

constexpr const char* LOG = "download_core::history";
constexpr std::array<std::string_view, 5> STATUS_NAMES{"downloading", "completed", "failed", "cancelled",
                                                       "interrupted"};
constexpr std::array<std::string_view, 7> PLATFORM_NAMES{"youtube",   "tiktok",   "douyin", "twitter",
                                                         "instagram", "bilibili", "unknown"};
std::mutex history_lock; // held by every writer from its load to its save

template <class Enum, std::size_t Count>
Result<Enum> value_named(const std::array<std::string_view, Count>& names, std::string_view name)
{
    auto found = std::ranges::find(names, name);
    if (found == names.end())
        return failure("unknown variant `{}`, expected one of `{}`", name, fmt::join(names, "`, `"));
    return static_cast<Enum>(found - names.begin());
}

// A member that later versions added: it may be missing, but not null.
template <class T>
Result<T> newer_member(const Json& value, std::string_view key, T fallback)
{
    return value.contains(key) ? required_member<T>(value, key) : Result<T>(std::move(fallback));
}

Result<fs::path> history_path()
{
    std::optional<fs::path> folder = download_records_folder();
    if (!folder)
        return download_error("ERR_DOWNLOAD_HISTORY_LOAD_FAILED");
    return *folder / "download_history.json";
}

JsonRecord json_of(const std::vector<DownloadRecord>& records)
{
    JsonRecord list = JsonRecord::array();
    for (const DownloadRecord& record : records)
        list.push_back(json_of(record));
    return list;
}

Result<> save_download_history(const std::vector<DownloadRecord>& records)
{
    fs::path file = TRY(history_path());
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (error) {
        log_error(LOG, "[History] failed to create config dir {}: {}", file.parent_path(), error.message());
        return download_error("ERR_DOWNLOAD_HISTORY_SAVE_FAILED");
    }
    // Addresses may hold a password.
    if (Result<> written = write_file_atomic(file, pretty_json_text(json_of(records)), 0600); !written) {
        log_error(LOG, "[History] failed to write {}: {}", file, written.error());
        return download_error("ERR_DOWNLOAD_HISTORY_SAVE_FAILED", written.error().kind);
    }
    return {};
}

}

std::string_view name_of(DownloadStatus status)
{
    return STATUS_NAMES[static_cast<std::size_t>(status)];
}

std::string_view name_of(Platform platform)
{
    return PLATFORM_NAMES[static_cast<std::size_t>(platform)];
}

Platform platform_named(std::string_view lower_case)
{
    return value_named<Platform>(PLATFORM_NAMES, lower_case).value_or(Platform::Unknown);
}

Result<> from_json_strict(const Json& value, DownloadRecord& out)
{
    out.id = TRY(required_member<std::string>(value, "id"));
    out.url = TRY(required_member<std::string>(value, "url"));
    out.title = TRY(required_member<std::string>(value, "title"));
    out.thumbnail = TRY(required_member<std::string>(value, "thumbnail"));
    out.thumbnail_path = TRY(newer_member<std::string>(value, "thumbnail_path", ""));
    std::string platform = TRY(required_member<std::string>(value, "platform"));
    out.platform = TRY(value_named<Platform>(PLATFORM_NAMES, platform));
    out.quality = TRY(required_member<std::string>(value, "quality"));
    out.format = TRY(required_member<std::string>(value, "format"));
    out.file_path = TRY(required_member<std::string>(value, "file_path"));
    out.download_dir = TRY(newer_member<std::string>(value, "download_dir", ""));
    out.file_size = TRY(required_member<std::uint64_t>(value, "file_size"));
    out.downloaded_at = TRY(required_member<std::int64_t>(value, "downloaded_at"));
    std::string status = TRY(newer_member<std::string>(value, "status", "completed"));
    out.status = TRY(value_named<DownloadStatus>(STATUS_NAMES, status));
    out.percent = TRY(newer_member<double>(value, "percent", 0));
    out.speed = TRY(newer_member<double>(value, "speed", 0));
    out.eta = TRY(newer_member<double>(value, "eta", 0));
    return {};
}

JsonRecord json_of(const DownloadRecord& record)
{
    return {
        {"id", record.id},
        {"url", record.url},
        {"title", record.title},
        {"thumbnail", record.thumbnail},
        {"thumbnail_path", record.thumbnail_path},
        {"platform", name_of(record.platform)},
        {"quality", record.quality},
        {"format", record.format},
        {"file_path", record.file_path},
        {"download_dir", record.download_dir},
        {"file_size", record.file_size},
        {"downloaded_at", record.downloaded_at},
        {"status", name_of(record.status)},
        {"percent", record.percent},
        {"speed", record.speed},
        {"eta", record.eta},
    };
}

Result<std::vector<DownloadRecord>> load_download_history()
{
    fs::path file = TRY(history_path());
    if (is_missing(file))
        return std::vector<DownloadRecord>{};
    Result<std::string> text = read_file(file);
    if (!text || !is_valid_utf8(*text)) {
        log_error(LOG, "[History] failed to read {}: {}", file,
                  text ? ErrorText("stream did not contain valid UTF-8") : text.error());
        return download_error("ERR_DOWNLOAD_HISTORY_LOAD_FAILED");
    }
    Result<Json> value = parse_json(*text, RepeatedKeys::Refuse);
    Result<std::vector<DownloadRecord>> records =
        value ? read_json_as<std::vector<DownloadRecord>>(*value) : std::unexpected(std::move(value).error());
    if (records)
        return records;
    log_error(LOG, "[History] failed to parse {} as JSON: {}", file, records.error());
    return download_error("ERR_DOWNLOAD_HISTORY_LOAD_FAILED");
}

Result<> change_download_history(const std::function<bool(std::vector<DownloadRecord>&)>& change)
{
    std::lock_guard lock(history_lock);
    std::vector<DownloadRecord> records = TRY(load_download_history());
    return change(records) ? save_download_history(records) : Result<>{};
}

Result<> change_download_record(std::string_view id, const std::function<void(DownloadRecord&)>& change)
{
    return change_download_history([&](std::vector<DownloadRecord>& records) {
        auto found = std::ranges::find(records, id, &DownloadRecord::id);
        if (found == records.end())
            return false;
        change(*found);
        return true;
    });
}

Result<> clear_download_history()
{
    std::lock_guard lock(history_lock);
    if (fs::path file = TRY(history_path()); path_exists(file) && !load_download_history())
        move_aside(file);
    return save_download_history({});
}

void keep_download_history_in_step()
{
    on_user_data_moved([](const std::vector<MovedPath>& moved) {
        Result<> followed = change_download_history([&](std::vector<DownloadRecord>& records) {
            bool any = false;
            for (DownloadRecord& record : records)
                for (std::string* path : {&record.thumbnail_path, &record.file_path, &record.download_dir}) {
                    Json text = *path;
                    if (!follow_moved_paths(text, moved))
                        continue;
                    *path = text.get<std::string>();
                    any = true;
                }
            return any;
        });
        if (!followed)
            log_warn(LOG, "[History] The paths of moved downloads are outdated: {}", followed.error());
    });
}
