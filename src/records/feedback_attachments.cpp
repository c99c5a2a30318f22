#include <algorithm>
#include <mutex>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "records/dated_records.h"
#include "records/feedback.h"
#include "records/feedback_folder.h"
#include "records/log_scrubber.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "lumastra_lib::services::feedback";
constexpr const char* FAILED = "ERR_FEEDBACK_FAILED";
constexpr std::uintmax_t LARGEST_FILE = 50 << 20;
constexpr std::size_t LONGEST_BASE64 = 70'000'000;
constexpr std::size_t LONGEST_ID = 64;

bool is_date(std::string_view text) // "2026-03-01"
{
    return text.size() == 10 && std::ranges::count(text, '-') == 2;
}

// What follows ".log." in "lumastra.log.2026-03-01.gz"; nothing without one.
std::optional<std::string_view> log_suffix(std::string_view name)
{
    std::size_t at = name.find(".log.");
    return at == std::string_view::npos ? std::nullopt : std::optional(name.substr(at + 5));
}

bool is_log(std::string_view name)
{
    if (name.ends_with(".log") || name.ends_with(".log.gz"))
        return true;
    std::optional<std::string_view> suffix = log_suffix(name);
    return suffix && (suffix->empty() || suffix->ends_with(".gz") || is_date(*suffix));
}

bool is_readable_log(std::string_view name)
{
    return is_log(name) && !name.ends_with(".gz");
}

std::string date_of_log(std::string_view name, SystemTime modified)
{
    if (log_suffix(name))
        for (std::string_view piece : split(name, '.'))
            if (is_date(piece))
                return std::string(piece);
    return format_utc_time(modified, "%Y-%m-%d");
}

fs::path log_folder()
{
    return get_config_string("log_dir");
}

// The folder that the attachment comes into, made if need be.
Result<fs::path> open_attachment_folder(const std::string& feedback_id)
{
    fs::path folder = attachment_folder(feedback_id);
    std::error_code error;
    fs::create_directories(folder, error);
    if (error)
        return failure("Failed to create attachment directory: {}", system_error(error));
    return folder;
}

Result<> check_feedback_id(const std::string& id)
{
    if (id.empty() || id.size() > LONGEST_ID)
        return coded_failure(FAILED, "Invalid feedback ID");
    if (!std::ranges::all_of(to_code_points(id), [](char32_t character) {
            return is_alphanumeric(character) || character == '-' || character == '_';
        }))
        return coded_failure(FAILED, "Invalid feedback ID characters");
    return {};
}

Result<fs::path> find_log(const std::string& name)
{
    if (!is_plain_name(name))
        return coded_failure(FAILED, "Invalid log filename");
    if (!is_readable_log(name))
        return coded_failure(FAILED, "Log file must end with .log");
    fs::path file = log_folder() / name;
    std::error_code error;
    if (!path_exists(file))
        return coded_failure(FAILED, "Log file does not exist");
    std::uintmax_t size = fs::file_size(file, error);
    if (error)
        return failure("Failed to read log file: {}", system_error(error));
    if (size > LARGEST_FILE)
        return coded_failure(FAILED, "Log file too large, maximum size is 50MB");
    return file;
}

std::string with_plain_line_ends(std::string_view text)
{
    std::string lines;
    lines.reserve(text.size() + 1);
    for (std::string_view line : split_lines(text))
        lines.append(line).append("\n");
    return lines;
}

// The name under which an upload is kept: "file_3_my_picture.png", with a number that is free.
std::string stored_name(const fs::path& folder, const std::string& name)
{
    std::u32string kept = to_code_points(name);
    std::erase_if(kept, [](char32_t character) {
        return !is_alphanumeric(character) &&
               std::u32string_view(U"-._").find(character) == std::u32string::npos;
    });
    fs::path clean = to_utf8(kept);
    std::string ending = clean.extension().string();
    std::error_code error;
    auto number = std::distance(fs::directory_iterator(folder, error), {}) + 1;
    while (true) {
        std::string stem = fmt::format("file_{}_{}", number++, clean.stem().string());
        // Leaves room for the name of its description.
        std::string stored = cut_file_name(stem, ending + DESCRIPTION_ENDING);
        stored.resize(stored.size() - std::string_view(DESCRIPTION_ENDING).size());
        if (!path_exists(folder / stored))
            return stored;
    }
}

}

std::vector<FeedbackLog> list_feedback_logs()
{
    SystemTime now = std::chrono::system_clock::now();
    std::vector<FeedbackLog> logs;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(log_folder(), error)) {
        std::string name = replace_invalid_utf8(file.path().filename().string());
        if (!is_log(name) || !file.is_regular_file(error))
            continue;
        std::uintmax_t size = file.file_size(error);
        if (error)
            continue;
        fs::file_time_type changed = file.last_write_time(error);
        SystemTime modified = error ? now
                                    : std::chrono::time_point_cast<SystemTime::duration>(
                                          std::chrono::file_clock::to_sys(changed));
        if (modified < now - 7 * 24h)
            continue;
        logs.push_back(
            {name, file.path(), size, modified, date_of_log(name, modified), name.ends_with(".gz")});
    }
    std::ranges::stable_sort(logs, std::greater{}, &FeedbackLog::date);
    log_info(LOG, "[Feedback] Listed {} log file(s)", logs.size());
    return logs;
}

Result<LogAttachment> upload_feedback_log(const std::string& feedback_id, const std::string& log_name)
{
    TRY(check_feedback_id(feedback_id));
    fs::path source = TRY(find_log(log_name));
    fs::path copy = TRY(open_attachment_folder(feedback_id)) / log_name;
    Result<std::string> log = read_file(source);
    if (!log)
        return failure("Failed to read log file: {}", log.error());
    bool is_text = is_valid_utf8(*log);
    std::string scrubbed = scrub_log(*log);
    bool is_unchanged = scrubbed == *log;
    if (is_text)
        scrubbed = with_plain_line_ends(scrubbed);
    else
        log_warn(LOG, "[Feedback] {} is not readable as text - only secrets in plain letters are masked",
                 source.string());
    if (Result<> written = write_user_file(copy, scrubbed); !written)
        return failure("Failed to write sanitized log: {}", written.error());
    bool is_sanitized = is_text || !is_unchanged;
    log_info(LOG, "[Feedback] Uploaded log file ({}): {}", is_sanitized ? "sanitized" : "unsanitized",
             log_name);
    return LogAttachment{{log_name, copy, scrubbed.size()}, is_sanitized};
}

Result<Attachment> upload_feedback_file(const std::string& feedback_id, const std::string& name,
                                        const std::string& data,
                                        const std::optional<std::string>& description)
{
    TRY(check_feedback_id(feedback_id));
    std::string_view base64 = std::string_view(data).substr(data.rfind(',') + 1); // all of it without a comma
    if (base64.size() > LONGEST_BASE64)
        return coded_failure("ERR_FILE_TOO_LARGE", "File too large");
    std::optional<std::string> bytes = base64_decode(base64);
    if (!bytes)
        return failure("Failed to decode file data: it is no Base64 text");
    if (bytes->size() > LARGEST_FILE)
        return coded_failure("ERR_FILE_TOO_LARGE", "File size cannot exceed 50MB");
    fs::path folder = TRY(open_attachment_folder(feedback_id));
    static std::mutex one_at_a_time; // or two would choose the same name
    std::lock_guard lock(one_at_a_time);
    std::string stored = stored_name(folder, name);
    if (Result<> written = write_user_file(folder / stored, *bytes); !written)
        return failure("Failed to finalize file: {}", written.error());
    std::string words = description.value_or("");
    if (!words.empty())
        if (Result<> written = write_user_file(folder / (stored + DESCRIPTION_ENDING), words); !written)
            log_error(LOG,
                      "[Feedback] Description for {} was not written ({}) - the attachment ships without it",
                      stored, written.error());
    log_info(LOG, "[Feedback] Uploaded attachment: {}", stored);
    return Attachment{stored, folder / stored, bytes->size()};
}
