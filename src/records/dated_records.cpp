#include "records/dated_records.h"

#include <algorithm>
#include <mutex>

#include "base/files.h"

Result<std::string> DatedRecords::write(const std::string& id, const Json& record, SystemTime time) const
{
    std::string path = fmt::format("{}/{}.json", format_utc_time(time, "%Y/%m/%d"), id);
    fs::path file = folder / path;
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (error)
        return failure("Failed to create {} directory: {}", folder_word, system_error(error));
    if (Result<> written = write_user_file(file, pretty_json_text(record)); !written)
        return failure("Failed to write {} file: {}", record_word, written.error());
    return path;
}

Result<> change_list(const fs::path& file, const std::function<void(Json& list)>& change)
{
    static std::mutex lock;
    std::lock_guard held(lock);
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (error)
        return failure("Failed to create directory: {}", system_error(error));
    std::optional<Json> stored = TRY(read_json_or_set_aside(file));
    Json list = std::move(stored).value_or(Json::object());
    change(list);
    if (Result<> written = write_user_file(file, pretty_json_text(list)); !written)
        return failure("Failed to write index: {}", written.error());
    return {};
}

Json listed_entries(const fs::path& file, const char* key)
{
    Json list = read_json_file(file).value_or(Json());
    Json entries = member_or(list, key, Json());
    return entries.is_array() ? entries : Json::array();
}

std::string text_of(const Json& entry, std::string_view key)
{
    return member_or(entry, key, "");
}

void filter_entries(Json& entries, std::string_view key, const std::optional<std::string>& text)
{
    if (!text || text->empty())
        return;
    std::erase_if(entries.get_ref<Json::array_t&>(),
                  [&](const Json& entry) { return text_of(entry, key) != *text; });
}

void sort_entries(Json& entries, std::string_view key, bool descending)
{
    std::ranges::stable_sort(entries.get_ref<Json::array_t&>(), [&](const Json& one, const Json& other) {
        return descending ? text_of(one, key) > text_of(other, key) : text_of(one, key) < text_of(other, key);
    });
}

PageOfEntries page_of_entries(const Json& entries, std::uint64_t offset, std::uint64_t limit)
{
    std::size_t begin = std::min<std::uint64_t>(offset, entries.size());
    std::size_t end = begin + std::min<std::uint64_t>(limit, entries.size() - begin);
    return {Json(entries.begin() + static_cast<std::ptrdiff_t>(begin),
                 entries.begin() + static_cast<std::ptrdiff_t>(end)),
            entries.size(), limit, offset};
}
