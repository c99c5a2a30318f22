#include <doctest/doctest.h>

#include <thread>

#include "service/service.h"
#include "translation/srt_correction.h"

using namespace std::chrono_literals;

namespace {

std::vector<std::string> numbered_lines(int count)
{
    std::vector<std::string> lines;
    for (int i = 1; i <= count; ++i)
        lines.push_back(fmt::format("line {}", i));
    return lines;
}

TranslationClient signed_in(Service& service)
{
    return {.backend_url = service.address(), .token = service.sign_in("ann@example.org"), .pause = 1ms};
}

}

TEST_CASE("Texts are corrected in batches that know what came before")
{
    Service service;
    auto texts = numbered_lines(450);
    std::size_t last_done = 0;
    auto progress = [&](std::size_t done, std::size_t total) {
        CHECK(done >= last_done);
        CHECK(total == 450);
        last_done = done;
    };
    auto corrected = correct_subtitle_texts(signed_in(service), texts, "ja", progress, {});
    REQUIRE(corrected);
    CHECK(corrected->fallback_count == 0);
    CHECK(corrected->texts[0] == "line 1 (corrected)");
    CHECK(corrected->texts[449] == "line 450 (corrected)");
    CHECK(last_done == 450);

    auto requests = service.requests("translate/async");
    REQUIRE(requests.size() == 3);
    CHECK_FALSE(requests[0].json().contains("context"));
    CHECK(requests[2].json()["texts"].size() == 50);
    CHECK(requests[2].json()["source_language"] == "Japanese");
    std::string context = requests[2].json()["context"];
    CHECK(context.starts_with("[391] \"line 391\" → \"line 391 (corrected)\"\n"));
    CHECK(context.ends_with("[400] \"line 400\" → \"line 400 (corrected)\""));
}

TEST_CASE("What the service does not correct stays as it is")
{
    Service service;
    auto client = signed_in(service);
    auto texts = numbered_lines(3);
    auto correct = [&] { return correct_subtitle_texts(client, texts, "en", {}, {}).value(); };

    SUBCASE("polling takes over when the stream ends early")
    {
        service.end_streams_early();
        CHECK(correct().fallback_count == 0);
    }
    SUBCASE("a busy service is asked three times, whatever the length of the film")
    {
        texts = numbered_lines(450);
        service.answer("translate/async", 503, "busy");
        CHECK(correct().texts == texts);
        CHECK(service.requests("translate/async").size() == 3);
    }
    SUBCASE("a refused login is final")
    {
        client.token.reset();
        CHECK(correct().fallback_count == 3);
        CHECK(service.requests("translate/async").size() == 1);
    }
    SUBCASE("lines that are missing or no texts fall back alone")
    {
        service.write_results(
            [](const Json& result) { return result.size() == 3 ? R"({"1": "One", "2": 2})" : "{}"; });
        auto corrected = correct();
        CHECK(corrected.texts == std::vector<std::string>{"One", "line 2", "line 3"});
        CHECK(corrected.fallback_count == 2);
    }
    SUBCASE("a sentence that was joined stays in its lines")
    {
        texts = {"he owes me", "40 euro."};
        service.write_results([](const Json&) { return R"({"1": "He owes me 40 euros.", "2": ""})"; });
        CHECK(correct().texts == std::vector<std::string>{"He owes me", "40 euros."});
    }
    SUBCASE("a task id never leaves its place in the address")
    {
        service.answer("translate/async", 200, R"({"success":true,"task_id":"../user_info"})");
        CHECK(correct().fallback_count == 3);
        CHECK(service.requests().size() == 1);
    }
}

TEST_CASE("Cancelling ends the correction at once, also in the last batch")
{
    Service service;
    service.fall_silent("translate/async");
    std::stop_source stop;
    std::jthread user([&] {
        while (service.requests().empty())
            std::this_thread::sleep_for(1ms);
        stop.request_stop();
    });
    auto corrected =
        correct_subtitle_texts(signed_in(service), numbered_lines(3), "en", {}, stop.get_token());
    REQUIRE_FALSE(corrected);
    CHECK(corrected.error() == "cancelled");
}
