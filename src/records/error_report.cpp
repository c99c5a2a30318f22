#include "records/error_report.h"

#include <algorithm>
#include <atomic>
#include <mutex>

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

std::mutex index_lock; // held while the index files are read and written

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

struct IndexKind {
    const char* name;
    const char* title; // the same at the beginning of a sentence
};
constexpr IndexKind ALL_REPORTS{"index", "Index"};
constexpr IndexKind GROUP{"grouped index", "Grouped index"};

// A missing or blank file is an empty index. A damaged one stays as it is, and nothing is added to it.
Result<Json> load_index(const fs::path& file, const IndexKind& kind)
{
    if (!path_exists(file))
        return Json::object();
    Result<std::string> text = read_file(file);
    if (!text)
        return failure("Failed to read {}: {}", kind.name, text.error());
    if (trim(*text).empty()) {
        log_error(LOG, "[ErrorReport] {} file is empty (corrupted): {}", kind.title, file.string());
        return Json::object();
    }
    Result<Json> index = parse_json(*text);
    if (!index) {
        log_error(LOG, "[ErrorReport] {} file corrupted: {} — {}", kind.title, file.string(), index.error());
        return failure("{} corrupted: {}", kind.title, index.error());
    }
    return index;
}

// The newest stand last.
void append_capped(Json& entries, Json entry, std::size_t most)
{
    auto& array = entries.get_ref<Json::array_t&>();
    array.push_back(std::move(entry));
    if (array.size() > most)
        array.erase(array.begin(), array.end() - static_cast<std::ptrdiff_t>(most));
}

// The reports of one user or of one category.
class Group
{
public:
    static Result<Group> load(const char* folder, const std::string& name)
    {
        Group group{error_folder() / folder / file_name(name), name, folder, {}};
        std::error_code error;
        fs::create_directories(group.m_file.parent_path(), error);
        if (error)
            return failure("Failed to create {} directory: {}", folder, system_error(error));
        group.m_ids = TRY(load_index(group.m_file, GROUP));
        if (!group.m_ids.is_object())
            group.m_ids = Json::object();
        return group;
    }
    void add(const std::string& id)
    {
        Json& ids = m_ids.emplace(m_name, Json::array()).first.value();
        if (ids.is_array())
            append_capped(ids, id, LISTED_IN_GROUP);
    }
    void save() const
    {
        if (Result<> written = write_file_atomic(m_file, pretty_json_text(m_ids)); !written)
            log_warn(LOG, "[ErrorReport] Failed to save {} index: {}", m_folder, written.error());
    }

private:
    Group(fs::path file, std::string name, const char* folder, Json ids)
        : m_file(std::move(file)), m_name(std::move(name)), m_folder(folder), m_ids(std::move(ids))
    {}
    static std::string file_name(const std::string& name)
    {
        std::string safe(first_characters(name, 120));
        std::ranges::replace_if(
            safe, [](char character) { return std::string_view("\"*/:<>?\\|\0", 10).contains(character); },
            '_');
        return cut_file_name(safe, ".json");
    }
    fs::path m_file;
    std::string m_name; // several names may share a file
    const char* m_folder;
    Json m_ids;
};

Result<> add_to_indices(const Json& report, const std::string& file)
{
    const std::string id = text_of(report, "id"), user = text_of(report, "user"),
                      category = text_of(report, "category");
    std::lock_guard lock(index_lock);
    Group of_user = TRY(Group::load("by_user", user));
    Group of_category = TRY(Group::load("by_type", category));
    fs::path index_file = error_folder() / "index.json";
    Json index = TRY(load_index(index_file, ALL_REPORTS));
    if (index.is_object() && index.emplace("errors", Json::array()).first->is_array())
        append_capped(index["errors"],
                      {{"id", id},
                       {"timestamp", report["timestamp"]},
                       {"category", category},
                       {"user", user},
                       {"message", first_characters(text_of(report, "userMessage"), 100)},
                       {"file", file}},
                      LISTED_REPORTS);
    TRY(write_file_atomic(index_file, pretty_json_text(index)));
    for (Group* group : {&of_user, &of_category}) {
        group->add(id);
        group->save();
    }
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

Result<Json> load_reports()
{
    Json index = TRY(load_index(error_folder() / "index.json", ALL_REPORTS));
    Json entries = member_or(index, "errors", Json());
    return entries.is_array() ? entries : Json::array();
}

}

Result<JsonRecord> report_error(const Json& data)
{
    TRY(check_report(data));
    SystemTime now = std::chrono::system_clock::now();
    const std::string id = next_error_id(now);
    Json report = complete_report(data, id, now);
    scrub_record(report); // it is shown, logged and sent
    std::string file = TRY((DatedRecords{error_folder(), "error", "error"}.write(id, report, now)));
    TRY(add_to_indices(report, file));

    const std::string whole_message = text_of(report, "userMessage");
    const std::string message(first_characters(whole_message, 100));
    log_report(report, message);
    if (crash_client_active())
        background_tasks().spawn("error-event", [event = fmt::format("[{}] {}", text_of(report, "category"),
                                                                     message)](std::stop_token) {
            send_crash_event({.location = "frontend", .message = event, .stack_trace = ""}, "error");
        });
    return JsonRecord{{"ok", true}, {"message", "Error reported successfully"}, {"error_id", id}};
}

JsonRecord list_errors(const std::optional<std::string>& user, const std::optional<std::string>& category,
                       std::optional<std::uint64_t> limit, std::optional<std::uint64_t> offset)
{
    std::uint64_t most = std::clamp<std::uint64_t>(limit.value_or(50), 1, 500), skip = offset.value_or(0);
    std::lock_guard lock(index_lock);
    Result<Json> reports = load_reports();
    if (!reports)
        log_warn(LOG, "[ErrorReport] Failed to load index for list: {}", reports.error());
    Json entries = reports.value_or(Json::array());
    filter_entries(entries, "user", user);
    filter_entries(entries, "category", category);
    sort_entries(entries, "timestamp", true);
    return {{"errors", page_of_entries(entries, skip, most)},
            {"total", entries.size()},
            {"limit", most},
            {"offset", skip}};
}

Json get_error(const std::string& id)
{
    std::lock_guard lock(index_lock);
    Json reports = load_reports().value_or(Json::array());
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
