#include "records/dated_records.h"

#include <algorithm>

#include "base/files.h"

Result<std::string> DatedRecords::write(const std::string& id, const Json& record, SystemTime time) const
{
    std::string path = fmt::format("{}/{}.json", format_utc_time(time, "%Y/%m/%d"), id);
    fs::path file = folder / path;
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (error)
        return failure("Failed to create {} directory: {}", folder_word, system_error(error));
    if (Result<> written = write_file_atomic(file, pretty_json_text(record)); !written)
        return failure("Failed to write {} file: {}", record_word, written.error());
    return path;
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

Json page_of_entries(const Json& entries, std::uint64_t skip, std::uint64_t limit)
{
    std::size_t begin = std::min<std::uint64_t>(skip, entries.size());
    std::size_t end = begin + std::min<std::uint64_t>(limit, entries.size() - begin);
    return Json(entries.begin() + static_cast<std::ptrdiff_t>(begin),
                entries.begin() + static_cast<std::ptrdiff_t>(end));
}
