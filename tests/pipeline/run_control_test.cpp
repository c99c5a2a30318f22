#include <thread>

#include "base/error_text.h"
#include "pipeline/run_control.h"
#include "run_fixture.h"

using namespace std::chrono_literals;

namespace {

// Runs until it is told to end, and then gives `outcome`.
struct WaitingRunner {
    Result<RunOutcome> outcome = RunOutcome{};
    std::atomic<bool> may_end = false;

    Runner runner()
    {
        return [this](const std::string&, std::stop_token stop) -> Result<RunOutcome> {
            while (!may_end && !stop.stop_requested())
                std::this_thread::sleep_for(1ms);
            if (stop.stop_requested())
                return std::unexpected(user_cancelled_error());
            return outcome;
        };
    }
};

}

TEST_CASE("One project is processed at a time")
{
    RunFixture first, second;
    WaitingRunner work;
    Tasks tasks;
    RunControl runs(work.runner(), first.surroundings, tasks);
    REQUIRE(runs.open_pipeline_run(first.id));
    CHECK(runs.running_project() == first.id);

    CHECK(runs.open_pipeline_run(first.id).error() ==
          "[ERR_PIPELINE_BUSY] This project pipeline is already running.");
    CHECK(runs.open_pipeline_run(second.id).error() == "[ERR_PIPELINE_BUSY] A pipeline is already running. "
                                                       "Please wait for it to finish or cancel it first.");
    CHECK_FALSE(runs.wait_for_pipeline_exit(first.id, 0ms));
    CHECK(runs.wait_for_pipeline_exit(second.id, 0ms));

    runs.request_pipeline_cancel(second.id); // not the one that runs
    CHECK(runs.running_project() == first.id);
    runs.request_pipeline_cancel(first.id);
    CHECK(runs.wait_for_pipeline_exit(first.id, 10s));
    CHECK(first.story() == std::vector<std::string>{"flow_cancelled"}); // before the next run tells anything
    REQUIRE(runs.open_pipeline_run(second.id));
    tasks.stop(); // as when the program ends
    CHECK_FALSE(runs.running_project());
    CHECK(first.story() == std::vector<std::string>{"flow_cancelled", "flow_cancelled"});
}

TEST_CASE("Nothing starts when its preparation fails")
{
    RunFixture project;
    Tasks tasks;
    RunControl runs([](auto&&...) { return RunOutcome{}; }, project.surroundings, tasks);
    CHECK(runs.open_pipeline_run(project.id, [] { return Result<>(failure("disk full")); }).error() ==
          "disk full");
    CHECK_FALSE(runs.running_project());
    CHECK(project.events.empty());
}

TEST_CASE("How a run ends")
{
    struct Case {
        Result<RunOutcome> outcome;
        const char* event;
        const char* notice;
        const char* code;
    };
    for (auto& [outcome, event, notice, code] : {
             Case{RunOutcome{}, "flow_finished", "Pipeline Complete: {} processing complete", ""},
             Case{RunOutcome{.paused = true}, "flow_paused", "", ""},
             Case{std::unexpected(user_cancelled_error()), "flow_cancelled", "", ""},
             Case{failure("no space"), "flow_error", "Pipeline Error: {} processing failed: no space", ""},
             Case{coded_failure("ERR_NETWORK", "gone"), "flow_error",
                  "Pipeline Error: {} processing failed: [ERR_NETWORK] gone", "ERR_NETWORK"},
         }) {
        CAPTURE(event);
        RunFixture project;
        Tasks tasks;
        RunControl runs([&](auto&&...) { return outcome; }, project.surroundings, tasks);
        REQUIRE(runs.open_pipeline_run(project.id));
        runs.wait_for_pipeline_exit(project.id, 10s);
        tasks.stop();
        CHECK(project.story() == std::vector<std::string>{event});
        CHECK(project.events[0].value("error_code", JsonRecord()) ==
              (*code ? JsonRecord(code) : JsonRecord(nullptr)));
        CHECK(project.taskbar == -1);
        CHECK(project.notice ==
              fmt::format(fmt::runtime(notice), project.record()["name"].get<std::string>()));
    }
}

TEST_CASE("A bug in a run ends that run alone")
{
    RunFixture project;
    Tasks tasks;
    RunControl runs([](auto&&...) -> Result<RunOutcome> { throw std::logic_error("bug"); },
                    project.surroundings, tasks);
    REQUIRE(runs.open_pipeline_run(project.id));
    tasks.stop();
    CHECK_FALSE(runs.running_project());
    CHECK(project.status() == ProjectStatus::Failed);
    CHECK(project.record()["error_message"] == "[ERR_PIPELINE_PANIC] Internal error: bug");
    REQUIRE(project.events.size() == 1);
    CHECK(project.events[0]["error_code"] == "ERR_PIPELINE_PANIC");
    CHECK(project.taskbar == -1);
}
