#include "download/output_reader.h"

#include <algorithm>
#include <regex>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "download_core::download";

double number_in(const std::csub_match& part)
{
    return parse_number<double>({part.first, static_cast<std::size_t>(part.length())}).value_or(0);
}

double bytes_in(const std::csub_match& number, const std::csub_match& unit)
{
    double multiplier = *unit.first == 'K' ? 1024 : *unit.first == 'M' ? 1048576 : 1073741824;
    return number_in(number) * multiplier;
}

bool is_film(const fs::path& file)
{
    std::string extension = ascii_lower(file.extension().string());
    return extension == ".mp4" || extension == ".webm" || extension == ".mkv";
}

// "1080p" and "720" limit the height; "4K" and "128kbps" don't.
std::string_view height_limit(std::string_view quality_label)
{
    std::string_view label = trim(quality_label);
    if (label.size() >= 2 && label.ends_with('p'))
        label.remove_suffix(1);
    bool is_number = std::ranges::all_of(label, [](char c) { return c >= '0' && c <= '9'; });
    return is_number ? label : "";
}

}

std::optional<ProgressLine> parse_progress_line(std::string_view line)
{
    static const std::regex progress(R"(\[download\]\s+([\d.]+)%\s+of\s+~?\s*([\d.]+)([KMG])iB)");
    static const std::regex speed(R"(at\s+([\d.]+)([KMG])iB/s)");
    static const std::regex eta(R"(ETA\s+(?:(\d+):)?(\d+):(\d+))");
    constexpr std::size_t LONGEST = 500; // std::regex needs stack for each character
    const char *begin = line.data(), *end = begin + line.size();
    std::cmatch found;
    if (line.size() > LONGEST ||
        !std::regex_search(begin, end, found, progress, std::regex_constants::match_continuous))
        return {};
    ProgressLine read{.percent = number_in(found[1])};
    double total = bytes_in(found[2], found[3]);
    read.total_size = saturate<std::uint64_t>(total);
    read.downloaded_size = saturate<std::uint64_t>(static_cast<double>(read.total_size) * read.percent / 100);
    if (std::regex_search(begin, end, found, speed))
        read.speed = bytes_in(found[1], found[2]);
    if (std::regex_search(begin, end, found, eta))
        read.eta = number_in(found[1]) * 3600 + number_in(found[2]) * 60 + number_in(found[3]);
    return read;
}

bool OutputFile::read(std::string_view line)
{
    constexpr std::string_view DESTINATION = "[download] Destination:",
                               ALREADY = " has already been downloaded",
                               MERGED = "[Merger] Merging formats into ", DOWNLOAD = "[download] ";
    bool is_merged = line.starts_with(MERGED);
    std::string_view name;
    if (is_merged) {
        name = trim(line.substr(MERGED.size()));
        if (name.size() > 2 && name.starts_with('"') && name.ends_with('"'))
            name = name.substr(1, name.size() - 2);
    } else if (line.starts_with(DESTINATION)) {
        name = trim(line.substr(DESTINATION.size()));
    } else if (line.starts_with(DOWNLOAD) && line.ends_with(ALREADY)) {
        name = trim(line.substr(DOWNLOAD.size(), line.size() - DOWNLOAD.size() - ALREADY.size()));
    }
    if (name.empty() || (!is_merged && !m_path.empty()))
        return false;
    fs::path path = m_folder / name;
    if (!is_inside(m_folder, path))
        return false;
    m_path = std::move(path);
    log_info(LOG, "[Download] Captured output file path: {}", m_path.string());
    return true;
}

std::optional<fs::path> OutputFile::find() const
{
    std::error_code error;
    if (!m_path.empty() && fs::is_regular_file(m_path, error))
        return m_path;
    log_info(LOG, "[Download] output_file_path is None, searching in {}", m_folder.string());
    return find_latest_file(m_folder);
}

std::optional<fs::path> find_latest_file(const fs::path& folder)
{
    using namespace std::chrono_literals;
    std::optional<fs::path> latest;
    fs::file_time_type latest_time, now = fs::file_time_type::clock::now();
    for (const fs::path& file : folder_entries(folder)) {
        std::error_code error;
        fs::file_time_type time = fs::last_write_time(file, error);
        if (error || !is_film(file) || time > now || now - time >= 300s || (latest && time <= latest_time))
            continue;
        latest = file;
        latest_time = time;
    }
    return latest;
}

bool ProgressFilter::passes(double percent, Time now)
{
    using namespace std::chrono_literals;
    constexpr double FIRST_LINE_AT_MOST = 90, STEP = 0.5;
    if (!m_has_begun && percent > FIRST_LINE_AT_MOST)
        return false; // small files that come first: a list of pieces, subtitles
    bool is_first = !std::exchange(m_has_begun, true);
    bool moved =
        percent >= m_last_percent && (percent - m_last_percent >= STEP || now - m_last_time >= 200ms);
    if (!is_first && !moved)
        return false;
    m_last_percent = percent;
    m_last_time = now;
    return true;
}

std::string select_download_format(const std::string& format_id, std::string_view quality_label)
{
    constexpr std::string_view WITH_SOUND[] = {"17", "18", "22", "36", "37", "38"};
    if (format_id == "best")
        return "bestvideo*+bestaudio/best";
    if (format_id == "worst")
        return "worstvideo*+worstaudio/worst";
    if (format_id.contains('+'))
        return format_id;
    if (std::ranges::find(WITH_SOUND, format_id) != std::end(WITH_SOUND)) {
        log_info(LOG, "[Download] Using combined format {} (includes audio)", format_id);
        return format_id;
    }
    log_info(LOG, "[Download] Using video-only format {} with audio fallback", format_id);
    std::string_view height = height_limit(quality_label);
    std::string limited = height.empty() ? "" : fmt::format("/best[height<={}]", height);
    // yt-dlp takes the first that exists: the bare format last, or the film would be silent.
    return fmt::format("{0}+bestaudio[ext=m4a]/{0}+bestaudio/{0}{1}/best", format_id, limited);
}
