#include "records/error_report.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/log.h"
#include "projects/empty_store.h"

namespace {

std::string report(const Json& data)
{
    return report_error(data).value();
}

}

TEST_CASE("Reports are completed, filed and found again")
{
    EmptyStore store;
    CHECK(report_error(Json::array()).error() == "Error report must be a JSON object");
    CHECK(report_error({{"title", "x"}}).error() == "Missing required field: category");
    CHECK(report_error({{"category", "x"}, {"message", "x"}}).error() == "Missing required field: message");

    LogCapture log;
    std::string first = report({{"error_type", "error"},
                                {"userMessage", ""},
                                {"title", "ignored"},
                                {"system_info", {{"user", "a:b"}}},
                                {"timestamp", "2026-01-01"},
                                {"stack_trace", std::string(60'000, 's')}});
    Json stored = get_error(first);
    CHECK(stored["userMessage"] == "Unknown error");
    CHECK(stored["user"] == "a:b");
    CHECK(stored["stack_trace"].get<std::string>().size() ==
          50'000 + std::string_view("...[truncated]").size());
    CHECK(log.contains("category=error, user=a:b, message=Unknown error"));
    CHECK(*read_json_file(store.home / "lumastra/errors/by_user/a_b.json") == Json{{"a:b", {first}}});

    std::string second =
        report({{"category", "audio"}, {"title", std::string(200, 'x')}, {"timestamp", "2026-01-02"}});
    Json all = list_errors({}, {}, {}, {}).entries;
    CHECK(all[0]["id"] == second);
    CHECK(all[0]["message"].get<std::string>().size() == 100);
    CHECK(list_errors("anonymous", "", 0, {}).total == 1);
    PageOfEntries late = list_errors({}, {}, 900, 5);
    CHECK(late.entries.empty());
    CHECK(late.total == 2);
    CHECK(late.limit == 500);
    CHECK(get_error("nobody") == nullptr);

    std::string secretive = report({{"category", "net"},
                                    {"title", "GET https://ann:pass@host failed"},
                                    {"context", {{"token", "abc"}, {"lines", {"password=x y"}}}}});
    CHECK(get_error(secretive)["userMessage"] == "GET https://[REDACTED]@host failed");
    CHECK(get_error(secretive)["context"] ==
          Json{{"token", "[REDACTED]"}, {"lines", {"password=[REDACTED] y"}}});
}

TEST_CASE("Damaged and forged indices")
{
    EmptyStore store;
    fs::path folder = store.home / "lumastra/errors";
    fs::create_directories(folder);
    REQUIRE(write_file(store.home / "lumastra/private.json", "{}"));
    REQUIRE(write_file(folder / "index.json", R"({"errors": [{"id": "x", "file": "../private.json"}]})"));
    LogCapture log;
    CHECK(get_error("x") == nullptr);
    CHECK(log.contains("escapes errors directory"));

    REQUIRE(write_file(folder / "index.json", "{damaged"));
    CHECK(list_errors({}, {}, {}, {}).total == 0);
    std::string next = report({{"category", "x"}, {"title", "x"}});
    CHECK(list_errors({}, {}, {}, {}).entries.at(0)["id"] == next);
    auto is_kept = [](const fs::path& file) { return file.filename().string().contains(".corrupt-"); };
    CHECK(std::ranges::count_if(folder_entries(folder), is_kept) == 1);
}
