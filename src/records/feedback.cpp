#include "records/feedback.h"

#include <atomic>
#include <cmath>
#include <map>
#include <set>

#include "base/error_text.h"
#include "base/log.h"
#include "base/text.h"
#include "records/dated_records.h"
#include "records/feedback_folder.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::feedback";
constexpr std::size_t LARGEST_FEEDBACK = 1'000'000; // bytes of JSON
constexpr std::size_t LISTED_FEEDBACKS = 1000;

std::string next_feedback_id(SystemTime now)
{
    static std::atomic<std::uint64_t> submissions = 0;
    return fmt::format("feedback_{}_{:04x}", milliseconds_since_1970(now), submissions++ & 0xffff);
}

Json member_or_null(const Json& record, const char* key)
{
    return member_or(record, key, Json());
}

Json index_entry(const Json& record, const std::string& id)
{
    return {{"id", id},
            {"type", member_or_null(record, "type")},
            {"title", member_or_null(record, "title")},
            {"status", "pending"},
            {"priority", member_or(record, "priority", "medium")},
            {"email", member_or_null(record, "email")},
            {"created_at", member_or_null(record, "created_at")}};
}

// The newest stand first.
Result<> add_to_index(Json entry)
{
    return change_list(feedback_folder() / "index.json", [&](Json& list) {
        if (!list.is_object())
            list = Json::object();
        Json& feedbacks = list.emplace("feedbacks", Json::array()).first.value();
        if (!feedbacks.is_array())
            return;
        auto& entries = feedbacks.get_ref<Json::array_t&>();
        entries.insert(entries.begin(), std::move(entry));
        entries.resize(std::min(entries.size(), LISTED_FEEDBACKS));
    });
}

// Moves what was uploaded before the feedback had an id. What the user took off again is deleted.
int adopt_attachments(const std::string& id, const std::optional<std::vector<std::string>>& wanted)
{
    fs::path uploads = attachment_folder("temp"), folder = attachment_folder(id);
    std::error_code error;
    if (!fs::is_directory(uploads, error))
        return 0;
    std::set<std::string> names;
    for (const std::string& name : wanted.value_or(std::vector<std::string>()))
        names.insert({name, name + DESCRIPTION_ENDING});
    fs::create_directories(folder, error);
    if (error)
        return 0;
    int adopted = 0;
    std::vector<fs::directory_entry> files(fs::directory_iterator(uploads, error), {});
    for (const fs::directory_entry& file : files) {
        if (!file.is_regular_file(error))
            continue;
        std::string name = file.path().filename().string();
        if (wanted && !names.contains(name)) {
            fs::remove(file, error);
            continue;
        }
        fs::rename(file, folder / name, error);
        adopted += error ? 0 : 1;
    }
    fs::remove(uploads, error); // when nothing is left in it
    return adopted;
}

Json listed_feedbacks()
{
    return listed_entries(feedback_folder() / "index.json", "feedbacks");
}

}

Result<std::string> submit_feedback(const Json& data)
{
    if (json_text(data).size() > LARGEST_FEEDBACK)
        return coded_failure("ERR_FEEDBACK_FAILED", "Feedback data too large");
    SystemTime now = std::chrono::system_clock::now();
    std::string id = next_feedback_id(now);
    Json record = data;
    if (record.is_object()) {
        record["id"] = id;
        record["created_at"] = record["updated_at"] = utc_timestamp_text(now);
        record["status"] = "pending";
        record.emplace("priority", "medium");
    }
    TRY((DatedRecords{feedback_folder(), "date", "feedback"}.write(id, record, now)));
    using Names = std::optional<std::vector<std::string>>;
    int adopted = adopt_attachments(id, member_or(data, "attachment_ids", Names()));
    TRY(add_to_index(index_entry(record, id)));
    log_info(LOG, "[Feedback] Submitted feedback: {} (adopted {} attachments)", id, adopted);
    return id;
}

PageOfEntries list_feedbacks(const FeedbackQuery& query)
{
    std::uint64_t page = query.page.value_or(1), limit = query.limit.value_or(20);
    Json entries = listed_feedbacks();
    filter_entries(entries, "type", query.type);
    filter_entries(entries, "status", query.status);
    filter_entries(entries, "priority", query.priority);
    sort_entries(entries, query.sort.value_or("created_at"),
                 ascii_lower(query.order.value_or("desc")) == "desc");
    std::uint64_t skip = 0;
    if (page > 1 && __builtin_mul_overflow(page - 1, limit, &skip))
        skip = entries.size();
    return page_of_entries(entries, skip, limit);
}

FeedbackStats get_feedback_stats()
{
    FeedbackStats stats;
    for (const Json& entry : listed_feedbacks()) {
        ++stats.total;
        ++stats.by_type[member_or(entry, "type", "other")];
        ++stats.by_status[member_or(entry, "status", "pending")];
        ++stats.by_priority[member_or(entry, "priority", "medium")];
    }
    return stats;
}
