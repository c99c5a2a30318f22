// What glossaries and presets have in common: small records of the user's own, a JSON file each.
#pragma once

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "base/result.h"
#include "base/text.h"
#include "settings/config.h"

// "2026-03-01 08:15:30" in UTC: the later text is the later time.
std::string utc_timestamp_now();

// Takes the member over when it is a text; otherwise `field` stays as it is.
void take_text(const Json& data, const char* key, std::string& field);

template <class Record>
Result<Record> read_user_record(const fs::path& file)
{
    Result<std::string> text = read_file(file);
    if (!text)
        return failure("Failed to read: {}", text.error());
    if (!is_valid_utf8(*text))
        return failure("Failed to read: not UTF-8 text");
    Result<Json> value = parse_json(*text, RepeatedKeys::Refuse);
    Result<Record> record = value ? read_json_as<Record>(*value) : std::unexpected(value.error());
    if (!record)
        return failure("Failed to parse: {}", record.error());
    return record;
}

// The current user's records of one kind. Ids are plain names; whoever takes one from outside checks it
// first.
//
//     auto held = glossaries.lock();
//     Result<std::optional<Glossary>> glossary = glossaries.load(id);
//     ... glossaries.save(**glossary);
template <class Record>
class UserRecords
{
public:
    // Each record is <folder>/<id>.json or, with a file name, <folder>/<id>/<file name>.
    constexpr explicit UserRecords(const char* folder, const char* file_name = nullptr)
        : m_folder(folder), m_file_name(file_name)
    {}

    // Held from loading a record until it is saved, so that no other change is lost. Reading needs no lock:
    // a file is replaced as a whole.
    [[nodiscard]] std::unique_lock<std::mutex> lock() { return std::unique_lock(m_lock); }

    fs::path folder() const { return current_user_dir() / m_folder; }
    fs::path file_of(const std::string& id) const { return file_in(place_of(id)); }

    // Nothing when there is no such record; fails when it cannot be read.
    Result<std::optional<Record>> load(const std::string& id) const
    {
        if (is_missing(file_of(id)))
            return std::nullopt;
        return TRY(read_user_record<Record>(file_of(id)));
    }

    // A new record needs its folder first.
    std::error_code create_folder_for(const std::string& id) const
    {
        std::error_code error;
        fs::create_directories(file_of(id).parent_path(), error);
        return error;
    }
    Result<> save(const Record& record) const
    {
        return write_user_file(file_of(record.id), pretty_json_text(JsonRecord(record)));
    }

    // The one changed last comes first. `unreadable` hears of each file that is left out, and why.
    template <class Unreadable>
    std::vector<Record> list(Unreadable unreadable) const
    {
        std::vector<Record> records;
        for (const fs::path& place : folder_entries(folder())) {
            fs::path file = file_in(place);
            if (file.extension() != ".json" || is_missing(file))
                continue;
            if (Result<Record> record = read_user_record<Record>(file))
                records.push_back(*std::move(record));
            else
                unreadable(file, record.error());
        }
        std::ranges::stable_sort(records, std::greater{}, &Record::updated_at);
        return records;
    }

    // With all that lies in the record's own folder. False when there is no such record.
    bool remove(const std::string& id, std::error_code& error)
    {
        auto held = lock();
        return fs::remove_all(place_of(id), error) > 0;
    }

private:
    fs::path place_of(const std::string& id) const { return folder() / (m_file_name ? id : id + ".json"); }
    fs::path file_in(const fs::path& place) const { return m_file_name ? place / m_file_name : place; }

    const char* m_folder;
    const char* m_file_name; // null without a folder for each record
    std::mutex m_lock;
};
