// What feedback and error reports have in common: each is a file in a folder for its day and never changes;
// lists beside these folders name the newest.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "base/time.h"

namespace fs = std::filesystem;

struct DatedRecords {
    fs::path folder;
    const char* folder_word; // for "Failed to create ... directory"
    const char* record_word; // for "Failed to write ... file"

    // Answers the file's path within the folder: "2026/03/01/<id>.json".
    Result<std::string> write(const std::string& id, const Json& record, SystemTime time) const;
};

// Loads a list, changes and saves it, one change after the other. A missing list is an empty object; a
// damaged one is set aside, and a new one begun.
Result<> change_list(const fs::path& file, const std::function<void(Json& list)>& change);

// The entries that the list in `file` has under `key`; none when it cannot be read.
Json listed_entries(const fs::path& file, const char* key);

// The text of a member, "" when it is missing or something else.
std::string text_of(const Json& entry, std::string_view key);

// Keeps the entries whose member has exactly this text. No text keeps all.
void filter_entries(Json& entries, std::string_view key, const std::optional<std::string>& text);
void sort_entries(Json& entries, std::string_view key, bool descending);

struct PageOfEntries {
    Json entries;
    std::uint64_t total = 0, limit = 0, offset = 0;
};
PageOfEntries page_of_entries(const Json& entries, std::uint64_t offset, std::uint64_t limit);
