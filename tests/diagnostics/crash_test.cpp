#include <doctest/doctest.h>

#include <stdexcept>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

#include "base/files.h"
#include "base/tasks.h"
#include "diagnostics/crash_client.h"
#include "diagnostics/crash_reports.h"

namespace {

// Runs `fault` in a process of its own that reports its crashes; gives the report that it leaves.
std::string report_of(void (*fault)(), int& signal)
{
    pid_t child = ::fork();
    if (child == 0) {
        ::close(2);
        init_crash_reporter();
        fault();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    signal = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
    auto report = check_crash_report();
    return report ? get_crash_report_content(report->id).value_or("") : "";
}

int fill_the_stack(int depth)
{
    volatile int room[1000] = {depth};
    return depth < 0 ? 0 : fill_the_stack(depth + 1) + room[0];
}

}

TEST_CASE("Every kind of fault leaves a report")
{
    int signal = 0;
    std::string text = report_of([] { *static_cast<volatile int*>(nullptr) = 1; }, signal);
    CHECK(signal == SIGSEGV);
    CHECK(text.contains("Message: Segmentation fault"));

    text =
        report_of([] { std::thread([] { throw std::runtime_error("broken invariant"); }).join(); }, signal);
    CHECK(signal == SIGABRT);
    CHECK(text.contains("Message: broken invariant"));

    text = report_of([] { std::thread(fill_the_stack, 0).join(); }, signal);
    CHECK(signal == SIGSEGV);
    CHECK(text.contains("Message: Segmentation fault"));

    text =
        report_of([] { run_guarded("thumbnails", [] { throw std::runtime_error("task fault"); }); }, signal);
    CHECK(signal == 0); // only the task ended
    CHECK(text.contains("Location: task thumbnails\nMessage: task fault\n"));
}

TEST_CASE("A report holds no secrets and is shown once")
{
    ::setenv("MY_API_KEY", "hidden-1", 1);
    ::setenv("LUMASTRA_BACKEND_URL", "hidden-2", 1);
    ::setenv("HTTP_PROXY", "http://me:hidden-3@proxy:8080", 1);
    fs::path file = write_crash_report({"main.cpp:1", "message", "frame\n"}).value();
    ::unsetenv("LUMASTRA_BACKEND_URL");
    ::unsetenv("HTTP_PROXY");

    auto report = check_crash_report();
    REQUIRE(report);
    CHECK(report->path == file.string());
    CHECK(report->summary.starts_with("=== Lumastra Crash Report ===\nTimestamp: "));
    std::string text = get_crash_report_content(report->id).value();
    CHECK(text.contains("\nMY_API_KEY=[FILTERED]\n"));
    CHECK(text.contains("\nHTTP_PROXY=http://[FILTERED]@proxy:8080\n"));
    CHECK(!text.contains("hidden"));
    CHECK(!check_crash_report());
}

TEST_CASE("A marker or an id leads to reports alone")
{
    fs::path marker = crash_dir() / "pending_crash_report";
    fs::create_directories(crash_dir());
    REQUIRE(write_file(crash_dir() / "notes.txt", ""));
    for (const fs::path& named :
         {fs::path("/etc/hostname"), crash_dir() / "notes.txt", crash_dir() / "crash_gone.txt"}) {
        CAPTURE(named.string());
        REQUIRE(write_file(marker, named.string()));
        CHECK(!check_crash_report());
        CHECK(!fs::exists(marker));
    }
    for (const char* id : {"crash_x/../notes", "notes", "crash_.."})
        CHECK(!get_crash_report_content(id));
}

TEST_CASE("The address of the crash-report service")
{
    auto service = parse_crash_address("https://key@crashes.example:8443/team/42");
    REQUIRE(service);
    CHECK(service->url == "https://crashes.example:8443/team/api/42/store/");
    CHECK(service->key == "key");
    for (const char* wrong : {"Disabled", "https://crashes.example/42", "https://key@crashes.example/"})
        CHECK(!parse_crash_address(wrong));
}

TEST_CASE("The proxy on the way to the crash-report service")
{
    for (const char* variable : {"HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"})
        ::unsetenv(variable);
    CHECK(!crash_proxy());
    ::setenv("http_proxy", "http://plain:1", 1);
    CHECK(crash_proxy() == "http://plain:1");
    ::setenv("https_proxy", "http://safe:2", 1);
    CHECK(crash_proxy() == "http://safe:2");
}
