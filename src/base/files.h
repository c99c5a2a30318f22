// Files are never written in place: the bytes go to a staging file beside the target, and only a complete
// one is renamed over it. A crash leaves the old file or the new one.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "base/result.h"

namespace fs = std::filesystem;

// ErrorKind::Unreadable tells trouble that may pass from a file that is not there.
Result<std::string> read_file(const fs::path& file);

// Creates or empties the file and fills it: for files that nobody else can see yet. Others are replaced whole
// by the functions below.
Result<> write_file(const fs::path& file, std::string_view bytes, std::optional<mode_t> mode = {});

// The target's folder must exist. With `mode` the file has those rights from its first byte on.
Result<> write_file_atomic(const fs::path& target, std::string_view bytes, std::optional<mode_t> mode = {});

// For what a user typed or made: the bytes are on the disk before the file counts, so that it survives a
// power cut. Takes some milliseconds; what can be made again needs no such care.
Result<> write_user_file(const fs::path& target, std::string_view bytes, std::optional<mode_t> mode = {});
Result<> flush_to_disk(const fs::path& file);

// Shares the bytes with the source where the file system can; else a film takes minutes. A stopped token ends
// it with "cancelled".
using CopyProgress = std::function<void(std::uint64_t copied)>; // bytes
Result<> copy_file_atomic(const fs::path& source, const fs::path& target, std::stop_token stop = {},
                          const CopyProgress& progress = {});

// "<folder>/<name>.temp_<pid>_<nanoseconds>.<suffix>": for writers that fill the staging file by other means
// (ffmpeg, a download). The suffix tells such tools the kind of file. Creates nothing.
fs::path staging_path_beside(const fs::path& target, std::string_view suffix);
// Those anywhere in `folder` that a killed program left behind.
std::vector<fs::path> abandoned_staging_paths(const fs::path& folder);

Result<> rename_into_place(const fs::path& staged, const fs::path& target);

// Removes a staging file or folder that was not renamed, whatever way the writer left.
class StagingGuard
{
public:
    explicit StagingGuard(fs::path path) : m_path(std::move(path)) {}
    ~StagingGuard();
    StagingGuard(const StagingGuard&) = delete;
    StagingGuard& operator=(const StagingGuard&) = delete;
    const fs::path& path() const { return m_path; }

private:
    fs::path m_path;
};

// Makes a folder where the one that it lies in exists; fine when it is there already. What belongs to a
// project is made so: its own folder, gone with its disk, would come anew in the empty mount point.
Result<> make_folder(const fs::path& folder);

// Renames a file to "<file>.<label>-<pid>-<nanoseconds>", so that nothing overwrites its bytes.
Result<fs::path> set_aside(const fs::path& file, std::string_view label = "corrupt");
// For writers that go on either way: a failure is only logged, and the file's old path given.
fs::path move_aside(const fs::path& file, std::string_view label = "corrupt");

// May an id or name from outside become one part of a path? Not empty, ".", "..", no "/", "\", ":", NUL.
bool is_plain_name(std::string_view name);

// Cuts a name to the 255 bytes that a file name may have, on a character boundary; `keep` (an extension)
// stays at the end: cut_file_name("long name", ".mp4").
std::string cut_file_name(std::string_view name, std::string_view keep = "");

// Without links and "..", so that two ways to write one place are the same. Parts that do not exist are taken
// as they are.
fs::path resolved_path(const fs::path& path);
// Whether `path` is `folder` or something below it, by their words alone: for resolved paths.
bool begins_with_folder(const fs::path& path, const fs::path& folder);
// The same for any two paths. False also where it cannot be told.
bool is_inside(const fs::path& folder, const fs::path& path);

// False also where it cannot be told, for want of the right to look or of the drive.
bool path_exists(const fs::path& path);
// False also where it cannot be told: ask this before beginning anew in place of a file.
bool is_missing(const fs::path& path);

// A name that is not UTF-8 is shown, stored and given back with U+FFFD in it. Finds such a file all the same,
// unless several look alike; any other path stays as it is.
fs::path find_shown_file(const fs::path& shown);

// Size and time of change: as long as both stay, the file is taken to be the same.
struct FileStamp {
    std::uint64_t bytes = 0;
    std::int64_t modified_ns = 0; // since 1970

    bool operator==(const FileStamp&) const = default;
};
std::optional<FileStamp> file_stamp(const fs::path& file);

// In no order; none when the folder cannot be listed.
std::vector<fs::path> folder_entries(const fs::path& folder);

// HOME, else the account's folder, else nothing.
std::optional<fs::path> home_folder();
