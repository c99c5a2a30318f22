#include <stdexcept>

#include <doctest/doctest.h>

#include "base/tasks.h"
#include "commands/caller.h"

TEST_CASE("Every call is answered once, whatever becomes of it")
{
    Caller caller({
        command("add", Runs::Inline, {"a", "b"}, [](int a, int b) { return a + b; }),
        command("add_later", Runs::Task, {"a", "b"}, [](int a, int b) { return a + b; }),
        command("throws", Runs::Inline, {}, [] { throw std::runtime_error("bug"); }),
        command("throws_later", Runs::Task, {}, [] { throw std::runtime_error("bug"); }),
        command("plugin:window|title", Runs::Inline, {}, [] { return "Lumastra"; }),
        command("plugin:window|hide", Runs::Inline, {}, [] {}),
    });
    struct Case {
        const char* name;
        const char* arguments;
        const char* window;
        const char* answer;
    };
    for (auto [name, arguments, window, answer] : {
             Case{"add", R"({"a": 1, "b": 2})", "main", "3"},
             Case{"add_later", R"({"a": 1, "b": 2})", "video-preview", "3"},
             Case{
                 "add_later", R"({"a": 1})", "main",
                 "error: invalid args `b` for command `add_later`: command add_later missing required key b"},
             Case{"Add", "{}", "main", "error: Command Add not found"},
             Case{"add", "{}", "cookie-login", "error: Command add not allowed by ACL"},
             Case{"plugin:window|title", "{}", "main", R"("Lumastra")"},
             Case{"plugin:window|title", "{}", "video-preview",
                  "error: Command plugin:window|title not allowed by ACL"},
             Case{"plugin:window|hide", "{}", "main", "error: Command plugin:window|hide not allowed by ACL"},
             Case{"plugin:tray|new", "{}", "main",
                  "error: Command plugin:tray|new is not available on this system"},
             Case{"plugin:window|fly", "{}", "main", "error: Command plugin:window|fly not found"},
             Case{"throws", "", "main", "error: The command ended without an answer"},
             Case{"throws_later", "", "main", "error: The command ended without an answer"},
         }) {
        CAPTURE(name);
        CHECK(caller.call(name, arguments, window).get() == answer);
    }
}

TEST_CASE("Inline commands run one after another, tasks beside them, commands in order in theirs")
{
    std::promise<void> open;
    std::shared_future<void> gate = open.get_future();
    int running = 0;
    std::string letters;
    Caller caller({
        command("write", Runs::InOrder, {"letter"},
                [&](const std::string& letter) {
                    if (letter == "a")
                        std::this_thread::sleep_for(std::chrono::milliseconds(20));
                    letters += letter;
                }),
        command("wait", Runs::Task, {}, [gate] { gate.wait(); }),
        command("step", Runs::Inline, {},
                [&] {
                    int inside = ++running;
                    std::this_thread::yield();
                    --running;
                    return inside;
                }),
    });
    auto waiting = caller.call("wait");
    std::vector<std::future<std::string>> steps, written;
    for (const char* letter : {"a", "b", "c"})
        written.push_back(caller.call("write", fmt::format(R"({{"letter": "{}"}})", letter)));
    for (int count = 0; count < 50; count++)
        steps.push_back(caller.call("step"));
    for (auto& step : steps)
        CHECK(step.get() == "1");
    written.back().wait();
    CHECK(letters == "abc");
    open.set_value();
    CHECK(waiting.get() == "null");
}
