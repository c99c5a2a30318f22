// Tasks and child processes.
#include <doctest/doctest.h>

#include <atomic>
#include <csignal>
#include <thread>

#include <unistd.h>

#include "base/log.h"
#include "base/process.h"
#include "base/system.h"
#include "base/tasks.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST_CASE("A child's output, errors and end")
{
    ProcessResult result =
        *run_process({.arguments = {"sh", "-c", "cat; echo \"$WORD\"; pwd; echo no >&2; exit 3"},
                      .environment = {{"WORD", "a 'b"}},
                      .folder = "/usr"});
    CHECK(result.exit_code == 3);
    CHECK(result.output == "a 'b\n/usr\n"); // and "cat" ended at once: its input is empty
    CHECK(result.errors == "no\n");
    CHECK(run_process({.arguments = {"sh", "-c", "kill -9 $$"}})->exit_code == 137);
    CHECK_FALSE(run_process({.arguments = {"no-such-program"}}));
    CHECK(run_process({.arguments = {"sh", "-c", "yes | head -c 3000000"}})->output.size() == 3000000);
}

TEST_CASE("A stopped token ends a child and all that it started")
{
    std::stop_source source;
    std::string started;
    auto begin = Clock::now();
    // The grandchild holds the pipe open: only its end lets the call return.
    auto result =
        run_process({.arguments = {"sh", "-c", "sleep 100 & echo started; wait"}}, source.get_token(),
                    {.output = [&](std::string_view) { source.request_stop(); }});
    CHECK(result->exit_code == 137);
    CHECK(Clock::now() - begin < 5s);
}

// Run by the next test as a program of its own.
TEST_CASE("a program that is killed at work" * doctest::skip())
{
    auto works = ChildProcess::start({.arguments = {"sh", "-c", "sleep 100 & wait"}});
    REQUIRE(ChildProcess::start({.arguments = {"true"}})->wait() == 0);
    fmt::print("group {}.\n", works->pid());
    std::fflush(stdout);
    ::kill(::getpid(), SIGKILL);
}

TEST_CASE("Children do not outlive a program that was killed")
{
    auto killed = run_process(
        {.arguments = {"/proc/self/exe", "--no-skip", "--test-case=a program that is killed at work"},
         .environment = {{"TMPDIR", *environment_variable("HOME")}}});
    CHECK(killed->exit_code == 137);
    std::size_t told = killed->output.find("group ");
    REQUIRE(told != std::string::npos);
    pid_t group = std::stoi(killed->output.substr(told + 6));
    auto begin = Clock::now();
    while (::killpg(group, 0) == 0 && Clock::now() - begin < 10s)
        std::this_thread::sleep_for(1ms);
    CHECK(::killpg(group, 0) != 0);
}

TEST_CASE("A pipe to a child that has gone is an error, not our end")
{
    auto child = ChildProcess::start({.arguments = {"true"}, .input = ChildStream::Pipe});
    REQUIRE(child);
    CHECK(child->wait() == 0);
    CHECK_FALSE(write_all(child->input(), "x"));
}

TEST_CASE("Tasks end when they are told, and a bug in one is reported")
{
    LogCapture log;
    std::string reported;
    set_fault_reporter(
        [&](std::string_view task, std::string_view what) { reported = fmt::format("{}: {}", task, what); });
    std::atomic<bool> was_stopped = false;
    std::atomic<bool> started_late = false;
    {
        Tasks tasks;
        tasks.spawn("waits", [&](std::stop_token stop) { was_stopped = !wait_for(stop, 100s); });
        tasks.spawn("breaks", [](std::stop_token) { throw std::runtime_error("oh"); });
        tasks.stop();
        tasks.spawn("late", [&](std::stop_token) { started_late = true; });
    }
    set_fault_reporter(nullptr);
    CHECK(was_stopped);
    CHECK_FALSE(started_late);
    CHECK(reported == "breaks: oh");
    CHECK(log.contains("\"breaks\" ended abnormally: oh"));
    CHECK(wait_for({}, 1ms));
}
