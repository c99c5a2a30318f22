#include "records/feedback.h"

#include <doctest/doctest.h>

#include <chrono>
#include <thread>

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "projects/empty_store.h"

namespace {

struct FeedbackStore : EmptyStore {
    fs::path folder = home / "lumastra/feedback";
    fs::path logs = home / "lumastra/logs";
    FeedbackStore() { fs::create_directories(logs); }

    std::vector<std::string> attachments(const std::string& id) const
    {
        std::vector<std::string> names;
        std::error_code error;
        for (const auto& file : fs::directory_iterator(folder / "attachments" / id, error))
            names.push_back(file.path().filename());
        std::ranges::sort(names);
        return names;
    }
};

std::string submit(const Json& data)
{
    return submit_feedback(data).value();
}

Json ids_of(const PageOfEntries& page)
{
    Json titles = Json::array();
    for (const auto& entry : page.entries)
        titles.push_back(entry["title"].get<std::string>());
    return titles;
}

}

TEST_CASE("Feedback is filed, listed page by page and counted")
{
    FeedbackStore store;
    CHECK(get_feedback_stats().total == 0);
    submit({{"title", "a"}, {"type", "bug"}, {"priority", 3}, {"id", "own"}, {"status", "closed"}});
    submit({{"title", "b"}, {"type", "feedback"}, {"priority", "high"}});
    submit({{"title", "c"}});
    CHECK(submit_feedback(std::string(999'999, 'x')).error() ==
          "[ERR_FEEDBACK_FAILED] Feedback data too large");

    PageOfEntries all = list_feedbacks({});
    CHECK(ids_of(all) == Json{"c", "b", "a"});
    CHECK(all.entries[2]["status"] == "pending");
    CHECK(all.entries[2]["priority"] == "medium");
    CHECK(ids_of(list_feedbacks({.page = 2, .limit = 2})) == Json{"a"});
    CHECK(list_feedbacks({.limit = 2}).total == 3);
    CHECK(ids_of(list_feedbacks({.type = "bug", .status = ""})) == Json{"a"});
    CHECK(ids_of(list_feedbacks({.sort = "title", .order = "asc"})) == Json{"a", "b", "c"});
    CHECK(list_feedbacks({.page = UINT64_MAX, .limit = UINT64_MAX}).entries.empty());
    CHECK(get_feedback_stats().by_type ==
          std::map<std::string, std::uint64_t>{{"bug", 1}, {"feedback", 1}, {"other", 1}});
}

TEST_CASE("The index keeps the newest 1000, and a damaged one is kept beside the new")
{
    FeedbackStore store;
    fs::create_directories(store.folder);
    Json entries = Json::array();
    for (int number = 0; number < 1000; ++number)
        entries.push_back({{"title", std::to_string(number)}});
    REQUIRE(write_file(store.folder / "index.json", Json{{"feedbacks", entries}}.dump()));
    submit({{"title", "new"}});
    Json index = (*read_json_file(store.folder / "index.json"))["feedbacks"];
    CHECK(index.size() == 1000);
    CHECK(index.front()["title"] == "new");
    CHECK(index.back()["title"] == "998");

    REQUIRE(write_file(store.folder / "index.json", "{damaged"));
    submit({{"title", "next"}});
    CHECK(list_feedbacks({}).total == 1);
    int kept = 0;
    for (const auto& file : fs::directory_iterator(store.folder))
        kept += file.path().filename().string().contains(".corrupt-");
    CHECK(kept == 1);
}

TEST_CASE("Attachments wait for their feedback; what was taken off does not come along")
{
    FeedbackStore store;
    auto upload = [](const char* name, const char* words) {
        return upload_feedback_file("temp", name, "data:image/png;base64," + base64_encode("picture"), words)
            .value()
            .name;
    };
    std::string first = upload("my shot (1).png", "what I saw");
    CHECK(first == "file_1_myshot1.png");
    CHECK(upload("b.png", "") == "file_3_b.png");
    CHECK(upload((std::string(300, 'x') + ".png").c_str(), "long").size() < 256);
    CHECK(store.attachments("temp").size() == 5);
    std::string id = submit({{"title", "x"}, {"attachment_ids", {first}}});
    CHECK(store.attachments(id) == std::vector<std::string>{first, first + ".desc.txt"});
    CHECK_FALSE(fs::exists(store.folder / "attachments/temp"));

    upload("c.png", "");
    CHECK(store.attachments(submit({{"title", "without a choice"}})).size() == 1);

    CHECK(upload_feedback_file("a/b", "x", "", {}).error() ==
          "[ERR_FEEDBACK_FAILED] Invalid feedback ID characters");
    CHECK(upload_feedback_file(std::string(65, 'a'), "x", "", {}).error() ==
          "[ERR_FEEDBACK_FAILED] Invalid feedback ID");
    CHECK(upload_feedback_file("temp", "x", "a,%", {}).error().starts_with("Failed to decode file data"));
}

TEST_CASE("Attachments that come side by side are all kept")
{
    FeedbackStore store;
    {
        std::vector<std::jthread> uploads;
        for (int number = 0; number < 30; ++number)
            uploads.emplace_back([] { CHECK(upload_feedback_file("temp", "shot.png", "", {})); });
    }
    CHECK(store.attachments("temp").size() == 30);
}

TEST_CASE("Logs: which are offered, and what their copies hold")
{
    FeedbackStore store;
    auto write_log_file = [&](const char* name, std::string_view text, int age = 0) {
        REQUIRE(write_file(store.logs / name, text));
        fs::last_write_time(store.logs / name, fs::file_time_type::clock::now() - std::chrono::days(age));
    };
    write_log_file("lumastra.log.2026-12-01", "token=abc\r\nend");
    write_log_file("lumastra.log.2026-11-30.gz", "");
    write_log_file("lumastra.log.2026-11-20", "", 8);
    write_log_file("notes.log.txt", "");
    std::vector<FeedbackLog> logs = list_feedback_logs();
    REQUIRE(logs.size() == 2);
    CHECK(logs[0].date == "2026-12-01");
    CHECK(logs[1].is_compressed);

    LogAttachment copy = upload_feedback_log("temp", "lumastra.log.2026-12-01").value();
    CHECK(copy.is_sanitized);
    CHECK(*read_file(copy.path) == "token=[REDACTED]\nend\n");

    write_log_file("broken.log", "\xFF token=abc");
    copy = upload_feedback_log("temp", "broken.log").value();
    CHECK(*read_file(copy.path) == "\xFF token=[REDACTED]");
    write_log_file("broken.log", "\xFF\r\n");
    CHECK_FALSE(upload_feedback_log("temp", "broken.log").value().is_sanitized);

    for (auto [name, message] : {std::pair{"../x.log", "Invalid log filename"},
                                 {"lumastra.log.2026-11-30.gz", "Log file must end with .log"},
                                 {"gone.log", "Log file does not exist"}})
        CHECK(upload_feedback_log("temp", name).error() == fmt::format("[ERR_FEEDBACK_FAILED] {}", message));
}
