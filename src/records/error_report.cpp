#include "records/error_report.h"

#include <algorithm>
#include <atomic>

#include "base/files.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "diagnostics/crash_client.h"
#include "records/dated_records.h"
#include "records/log_scrubber.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::error_report";
constexpr std::size_t LARGEST_REPORT = 1'000'000; // bytes of JSON
constexpr std::size_t LONGEST_STACK = 50'000;     // bytes
constexpr std::size_t LISTED_REPORTS = 1000;
constexpr std::size_t LISTED_IN_GROUP = 200;

fs::path error_folder()
{
    return get_config_string("error_dir");
}

std::string next_error_id(SystemTime now)
{
    static std::atomic<std::uint64_t> reports = 0;
    return fmt::format("error_{}_{}", milliseconds_since_1970(now), reports++);
}

Result<> check_report(const Json& data)
{
    if (!data.is_object())
        return failure("Error report must be a JSON object");
    auto has_one_of = [&](std::initializer_list<const char*> keys) {
        return std::ranges::any_of(keys, [&](const char* key) { return data.contains(key); });
    };
    if (!has_one_of({"category", "error_type"}))
        return failure("Missing required field: category");
    if (!has_one_of({"userMessage", "error_message", "title"}))
        return failure("Missing required field: message");
    if (json_text(data).size() > LARGEST_REPORT)
        return failure("Error report too large (max 1MB)");
    return {};
}

// The first of the members that is a text, even an empty one; `fallback` in place of an empty one.
std::string first_text(std::initializer_list<Json> members, std::string fallback)
{
    auto found = std::ranges::find_if(members, &Json::is_string);
    std::string text = found == members.end() ? "" : found->get<std::string>();
    return text.empty() ? fallback : text;
}

Json complete_report(const Json& data, const std::string& id, SystemTime now)
{
    auto sent = [](const Json& object, const char* key) { return member_or(object, key, Json()); };
    Json report = data;
    report["id"] = id;
    report["user"] = first_text({sent(data, "user"), sent(sent(data, "system_info"), "user")}, "anonymous");
    report["category"] = first_text({sent(data, "category"), sent(data, "error_type")}, "unknown");
    report["userMessage"] = first_text(
        {sent(data, "userMessage"), sent(data, "error_message"), sent(data, "title")}, "Unknown error");
    report["timestamp"] = first_text({sent(data, "timestamp")}, utc_timestamp_text(now));
    if (std::string stack = text_of(data, "stack_trace"); stack.size() > LONGEST_STACK)
        report["stack_trace"] = fmt::format("{}...[truncated]", cut_to_bytes(stack, LONGEST_STACK));
    return report;
}

// The newest stand last.
void append_capped(Json& list, const std::string& key, Json entry, std::size_t most)
{
    if (!list.is_object())
        list = Json::object();
    Json& entries = list.emplace(key, Json::array()).first.value();
    if (!entries.is_array())
        return;
    auto& array = entries.get_ref<Json::array_t&>();
    array.push_back(std::move(entry));
    if (array.size() > most)
        array.erase(array.begin(), array.end() - static_cast<std::ptrdiff_t>(most));
}

// Several names may share a file.
std::string group_file(const std::string& name)
{
    std::string safe(first_characters(name, 120));
    std::ranges::replace_if(
        safe, [](char character) { return std::string_view("\"*/:<>?\\|\0", 10).contains(character); }, '_');
    return cut_file_name(safe, ".json");
}

// To the reports of one user or of one category.
void add_to_group(const char* folder, const std::string& name, const std::string& id)
{
    Result<> saved = change_list(error_folder() / folder / group_file(name),
                                 [&](Json& groups) { append_capped(groups, name, id, LISTED_IN_GROUP); });
    if (!saved)
        log_warn(LOG, "[ErrorReport] Failed to save {} index: {}", folder, saved.error());
}

Result<> add_to_lists(const Json& report, const std::string& file)
{
    const std::string id = text_of(report, "id"), user = text_of(report, "user"),
                      category = text_of(report, "category");
    Json entry{{"id", id},
               {"timestamp", report["timestamp"]},
               {"category", category},
               {"user", user},
               {"message", first_characters(text_of(report, "userMessage"), 100)},
               {"file", file}};
    TRY(change_list(error_folder() / "index.json",
                    [&](Json& list) { append_capped(list, "errors", std::move(entry), LISTED_REPORTS); }));
    add_to_group("by_user", user, id);
    add_to_group("by_type", category, id);
    return {};
}

void log_report(const Json& report, std::string_view message)
{
    log_error(LOG, "[ErrorReport] Frontend error: id={}, category={}, user={}, message={}",
              text_of(report, "id"), text_of(report, "category"), text_of(report, "user"), message);
    if (std::string stack = text_of(report, "stack_trace"); !stack.empty())
        log_error(LOG, "[ErrorReport] Stack: {}{}", cut_to_bytes(stack, 500),
                  stack.size() > 500 ? "..." : "");
    if (Json actions = member_or(report, "user_actions", Json()); actions.is_array() && !actions.empty())
        log_info(LOG, "[ErrorReport] User actions: {} entries", actions.size());
}

Json listed_reports()
{
    return listed_entries(error_folder() / "index.json", "errors");
}

}

Result<std::string> report_error(const Json& data)
{
    TRY(check_report(data));
    SystemTime now = std::chrono::system_clock::now();
    const std::string id = next_error_id(now);
    Json report = complete_report(data, id, now);
    scrub_record(report); // it is shown, logged and sent
    std::string file = TRY((DatedRecords{error_folder(), "error", "error"}.write(id, report, now)));
    TRY(add_to_lists(report, file));

    const std::string whole_message = text_of(report, "userMessage");
    const std::string message(first_characters(whole_message, 100));
    log_report(report, message);
    if (crash_client_active())
        background_tasks().spawn("error-event", [event = fmt::format("[{}] {}", text_of(report, "category"),
                                                                     message)](std::stop_token) {
            send_crash_event({.location = "frontend", .message = event, .stack_trace = ""}, "error");
        });
    return id;
}

PageOfEntries list_errors(const std::optional<std::string>& user, const std::optional<std::string>& category,
                          std::optional<std::uint64_t> limit, std::optional<std::uint64_t> offset)
{
    Json entries = listed_reports();
    filter_entries(entries, "user", user);
    filter_entries(entries, "category", category);
    sort_entries(entries, "timestamp", true);
    return page_of_entries(entries, offset.value_or(0),
                           std::clamp<std::uint64_t>(limit.value_or(50), 1, 500));
}

Json get_error(const std::string& id)
{
    Json reports = listed_reports();
    auto entry = std::ranges::find_if(reports, [&](const Json& each) { return text_of(each, "id") == id; });
    std::string path = entry == reports.end() ? "" : text_of(*entry, "file");
    if (path.empty())
        return nullptr;
    fs::path file = error_folder() / path;
    if (!is_inside(error_folder(), file)) {
        log_warn(LOG, "[ErrorReport] Error report file path escapes errors directory: {}", path);
        return nullptr;
    }
    if (!path_exists(file))
        return nullptr;
    Result<std::string> text = read_file(file);
    if (!text)
        log_error(LOG, "[ErrorReport] Failed to read error report {}: {}", file.string(), text.error());
    return text ? parse_json(*text).value_or(Json()) : Json();
}
