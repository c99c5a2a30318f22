// What users tell about the program. It stays on this machine, in the feedback folder:
//
//   <year>/<month>/<day>/<id>.json    a record for each
//   index.json                        the newest 1000
//   attachments/<id>/                 files and copies of logs; "temp" until the feedback is submitted
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "records/dated_records.h"

// With "attachment_ids" in `data` these files alone are attached, of all that were uploaded as "temp".
Result<std::string> submit_feedback(const Json& data); // gives the feedback's id

struct FeedbackQuery {
    std::optional<std::uint64_t> page, limit;          // 1 and 20
    std::optional<std::string> type, status, priority; // "" like nothing: all
    std::optional<std::string> sort, order;            // "created_at" and "desc"
};
PageOfEntries list_feedbacks(const FeedbackQuery& query);

struct FeedbackStats {
    std::uint64_t total = 0;
    std::map<std::string, std::uint64_t> by_type, by_status, by_priority;
};
FeedbackStats get_feedback_stats();

// The program's log files of the last seven days.
struct FeedbackLog {
    std::string name;
    std::filesystem::path path;
    std::uint64_t size = 0;
    SystemTime modified;
    std::string date; // "2026-03-01"
    bool is_compressed = false;
};
std::vector<FeedbackLog> list_feedback_logs(); // the newest first

struct Attachment {
    std::string name; // in the feedback's folder
    std::filesystem::path path;
    std::uint64_t size = 0;
};
// Attaches a copy of a log file in which passwords, tokens and cookies are masked.
struct LogAttachment : Attachment {
    bool is_sanitized = false; // not when it is no text and nothing in plain letters had to be masked
};
Result<LogAttachment> upload_feedback_log(const std::string& feedback_id, const std::string& log_name);
// `data` is Base64 or a data URL.
Result<Attachment> upload_feedback_file(const std::string& feedback_id, const std::string& name,
                                        const std::string& data,
                                        const std::optional<std::string>& description);
