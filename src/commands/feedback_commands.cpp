// What users tell about the program, and the errors that the pages report.
#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "commands/tables.h"
#include "records/error_report.h"
#include "records/feedback.h"

namespace {

using Text = std::optional<std::string>;
using Count = std::optional<std::uint64_t>;

JsonRecord succeeded(JsonRecord members)
{
    JsonRecord answer{{"status", "success"}};
    answer.update(members);
    return answer;
}

Result<JsonRecord> answer_submit(const Json& data)
{
    std::string id = TRY(submit_feedback(data));
    return succeeded({{"feedback_id", id},
                      {"message", "Thank you for your feedback, we will process it as soon as possible"}});
}

JsonRecord answer_list(Count page, Count limit, Text type, Text status, Text priority, Text sort, Text order)
{
    PageOfEntries found = list_feedbacks({page, limit, type, status, priority, sort, order});
    std::uint64_t per_page = std::max<std::uint64_t>(found.limit, 1);
    return succeeded({{"data", found.entries},
                      {"pagination",
                       {{"page", page.value_or(1)},
                        {"limit", found.limit},
                        {"total", found.total},
                        {"total_pages", found.total / per_page + (found.total % per_page ? 1 : 0)}}}});
}

JsonRecord answer_stats()
{
    FeedbackStats stats = get_feedback_stats();
    auto finished = static_cast<double>(stats.by_status["resolved"] + stats.by_status["closed"]);
    std::erase_if(stats.by_status, [](const auto& state) { return state.second == 0; });
    double share = finished / static_cast<double>(std::max<std::uint64_t>(stats.total, 1));
    return succeeded({{"data",
                       {{"total", stats.total},
                        {"by_type", stats.by_type},
                        {"by_status", stats.by_status},
                        {"by_priority", stats.by_priority},
                        {"resolution_rate", std::round(share * 100) / 100}}}});
}

JsonRecord answer_logs()
{
    JsonRecord logs = JsonRecord::array();
    for (const FeedbackLog& log : list_feedback_logs())
        logs.push_back({{"date", log.date},
                        {"filename", log.name},
                        {"filepath", replace_invalid_utf8(log.path.string())},
                        {"is_compressed", log.is_compressed},
                        {"modified", utc_timestamp_text(log.modified)},
                        {"size", log.size}});
    return succeeded({{"logs", logs}});
}

Result<JsonRecord> answer_log_upload(const std::string& feedback_id, const std::string& log_name)
{
    LogAttachment log = TRY(upload_feedback_log(feedback_id, log_name));
    return succeeded(
        {{"filename", log.name},
         {"local_path", log.path.string()},
         {"file_size", log.size},
         {"message", log.is_sanitized
                         ? "Log file uploaded (sanitized)"
                         : "Log file uploaded as-is: it is not readable as text, so nothing was scrubbed"}});
}

Result<JsonRecord> answer_file_upload(const std::string& feedback_id, const std::string& name,
                                      const std::string& data, const Text& description)
{
    Attachment file = TRY(upload_feedback_file(feedback_id, name, data, description));
    return succeeded({{"filename", file.name},
                      {"local_path", file.path.string()},
                      {"file_size", file.size},
                      {"description", description.value_or("")},
                      {"message", "File uploaded"}});
}

Result<JsonRecord> answer_report(const Json& data)
{
    std::string id = TRY(report_error(data));
    return JsonRecord{{"ok", true}, {"message", "Error reported successfully"}, {"error_id", id}};
}

JsonRecord answer_errors(const Text& user, const Text& category, Count limit, Count offset)
{
    PageOfEntries found = list_errors(user, category, limit, offset);
    return {
        {"errors", found.entries}, {"total", found.total}, {"limit", found.limit}, {"offset", found.offset}};
}

}

std::vector<Command> feedback_commands()
{
    return {
        command("submit_feedback", Runs::Inline, {"data"}, answer_submit),
        command("list_feedbacks", Runs::Inline,
                {"page", "limit", "filterType", "status", "priority", "sort", "order"}, answer_list),
        command("get_feedback_stats", Runs::Inline, {}, answer_stats),
        command("list_feedback_logs", Runs::Inline, {}, answer_logs),
        command("upload_feedback_log", Runs::Task, {"feedbackId", "logFilename"}, answer_log_upload),
        command("upload_feedback_file", Runs::Task, {"feedbackId", "filename", "data", "description"},
                answer_file_upload),

        command("report_error", Runs::Inline, {"data"}, answer_report),
        command("list_errors", Runs::Inline, {"user", "category", "limit", "offset"}, answer_errors),
        command("get_error", Runs::Inline, {"errorId"}, get_error),
    };
}
