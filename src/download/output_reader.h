// What yt-dlp tells of a running download, line by line.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

struct ProgressLine {
    double percent = 0;
    std::uint64_t total_size = 0;      // bytes of the file that is being fetched
    std::uint64_t downloaded_size = 0; // computed from the percent
    double speed = 0;                  // bytes a second; 0 when not told
    double eta = 0;                    // seconds; 0 when not told
};
std::optional<ProgressLine> parse_progress_line(std::string_view line);

// Follows the names that yt-dlp gives to its files.
class OutputFile
{
public:
    // `folder`: where yt-dlp runs. A path outside it comes out of a title and names no file of ours.
    explicit OutputFile(std::filesystem::path folder) : m_folder(std::move(folder)) {}

    // True when the line told a new name. A merged file replaces the one that was named first.
    bool read(std::string_view line);
    // The film once yt-dlp has ended; the newest film in the folder when it named none that is there.
    std::optional<std::filesystem::path> find() const;
    const std::filesystem::path& path() const { return m_path; } // empty when not known yet

private:
    std::filesystem::path m_folder, m_path;
};

// The newest film in the folder, if written in the last five minutes.
std::optional<std::filesystem::path> find_latest_file(const std::filesystem::path& folder);

// Thins the progress for the pages: no step back when the sound follows the pictures, and no more than five
// reports a second unless something moved.
class ProgressFilter
{
public:
    using Time = std::chrono::steady_clock::time_point;
    bool passes(double percent, Time now);

private:
    bool m_has_begun = false;
    double m_last_percent = 0;
    Time m_last_time;
};

// yt-dlp's selector for the chosen quality, always with sound. `format_id` "best" and "worst" choose by
// themselves.
std::string select_download_format(const std::string& format_id, std::string_view quality_label);
