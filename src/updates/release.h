// New versions of the program: asking for one, fetching its package, putting it in the program's place.
//
// The endpoint answers 204 when there is none, else a record such as
//     {"version": "2.1.0", "pub_date": "2026-03-07T09:15:00Z", "notes": "...",
//      "url": "https://.../lumastra-2.1.0", "signature": "<the text of the .minisig file>"}
// The package is the program's one file. Nothing without the maker's signature is kept or run, and that names
// the version: minisign -S -t "version:2.1.0" -s maker.key -m lumastra-2.1.0
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

struct Release {
    std::string version;
    std::optional<std::string> date; // "2025-03-07 9:15:00.0 +00:00:00"
    std::optional<std::string> notes;
    std::string url;
    std::string signature;
};

// Semantic versions; anything else is never newer.
bool is_newer_version(std::string_view version, std::string_view than);

// Nothing when the running version is the newest.
Result<std::optional<Release>> find_release(const std::string& endpoint, std::stop_token stop = {});

// Fetches the package beside the program and checks it; gives the staged file, which the caller owns. A total
// of 0 is unknown.
using UpdateProgress = std::function<void(std::uint64_t received, std::uint64_t total)>;
Result<std::filesystem::path> download_release(const Release& release, const std::string& public_key,
                                               const std::filesystem::path& program,
                                               const UpdateProgress& on_progress, std::stop_token stop = {});

// What a program that was killed while it fetched one left beside it.
void remove_abandoned_packages(const std::filesystem::path& program);

// The running program keeps its old file; the next start takes the new one.
Result<> install_release(const std::filesystem::path& package, const std::filesystem::path& program);
