#include "batch/batch_queue.h"

#include <doctest/doctest.h>

#include "account/user_data.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/jobs.h"
#include "projects/empty_store.h"
#include "projects/project.h"
#include "support/event_capture.h"
#include "support/shortage.h"

using namespace std::chrono_literals;

namespace {

// A queue whose films are processed by a function of the test.
struct Fixture : EmptyStore {
    Fixture()
    {
        runner = [](const std::string& id, std::stop_token) -> Result<RunOutcome> {
            (void)update_project_status(id, ProjectStatus::Completed);
            return {};
        };
        queue.emplace(runs, tasks);
    }
    ~Fixture() { tasks.stop(); }

    std::string film(const std::string& name)
    {
        REQUIRE(write_file(home / name, "a film"));
        return home / name;
    }
    void add(const std::vector<std::string>& names)
    {
        std::vector<std::string> files;
        for (const std::string& name : names)
            files.push_back(film(name));
        REQUIRE(queue->batch_enqueue(files, config));
    }
    void wait()
    {
        for (int i = 0; i < 2000 && queue->batch_get_queue().running; ++i)
            std::this_thread::sleep_for(10ms);
        REQUIRE_FALSE(queue->batch_get_queue().running);
        while (events.payloads("batch_queue_complete").size() < starts)
            std::this_thread::sleep_for(1ms);
    }
    void start()
    {
        REQUIRE(queue->batch_start());
        starts++;
    }
    // "talk completed, talk (2) failed"
    std::string story()
    {
        std::string told;
        for (const BatchItem& item : queue->batch_get_queue().items)
            told += fmt::format("{}{} {}", told.empty() ? "" : ", ", item.project_name,
                                JsonRecord(item)["status"].get<std::string>());
        return told;
    }
    const BatchItem item(std::size_t place) { return queue->batch_get_queue().items.at(place); }

    EventCapture events;
    std::size_t starts = 0;
    Runner runner;
    Tasks tasks;
    RunControl runs{[this](const std::string& id, std::stop_token stop) { return runner(id, stop); },
                    {.probe = {},
                     .send = [](auto&&...) {},
                     .taskbar = [](auto&&...) {},
                     .notify = [](auto&&...) -> Result<> { return {}; },
                     .log_operation = [](auto&&...) {},
                     .sync_status = [](auto&&...) {},
                     .upload_error = [](auto&&...) {}},
                    tasks};
    std::optional<BatchQueue> queue;
    BatchProjectConfig config =
        read_json_as<BatchProjectConfig>(
            {{"source_language", "en"}, {"target_language", "de"}, {"whisper_model", "fast"}})
            .value();
    fs::path file = user_project_storage_path().parent_path() / "batch_queue.json";
};

}

TEST_CASE_FIXTURE(Fixture, "A night's queue: each film becomes a project, and a failed one stops nobody")
{
    CHECK(queue->batch_start().error() == "[ERR_NO_FILES] No pending items in queue");
    CHECK(queue->batch_enqueue({home / "gone.mp4", home.path()}, config)
              .error()
              .starts_with("[ERR_NO_FILES] No valid"));
    const std::string long_name(240, 'x');
    add({"talk.mp4", "talk.mkv", "v1.2...fi\\nal.mp4", "damaged.mp4", long_name + ".mp4", ".mp4"});

    runner = [](const std::string& id, std::stop_token) -> Result<RunOutcome> {
        Json record = load_project_record(id).value();
        CHECK(record["batch_unattended"] == true);
        CHECK(record["subtitle_order"] == "target_top");
        CHECK_FALSE(record.contains("target_role"));
        if (record["name"] != "damaged") {
            (void)update_project_status(id, ProjectStatus::Completed);
            return {};
        }
        (void)update_project_status(id, ProjectStatus::Failed);
        (void)update_project_fields(id, {{"error_message", "[ERR_NO_VIDEO] No pictures"}});
        return failure("No pictures");
    };
    start();
    wait();
    CHECK(story() == "talk completed, talk (2) completed, v1.2.fi_nal completed, damaged failed, " +
                         long_name.substr(0, 190) + " completed, .mp4 completed");
    CHECK(item(3).error_message == "[ERR_NO_VIDEO] No pictures");
    CHECK(events.payloads("batch_queue_complete") ==
          std::vector<JsonRecord>{{{"completed", 5}, {"failed", 1}, {"total", 6}}});
    CHECK(list_project_records(ProjectType::VideoTransQuick).size() == 6);

    // The second try goes on with the same project, as the editor has left it.
    const auto project = item(3).project_id;
    REQUIRE(write_file(*project_dir_by_id(*project) / "project_edit.json",
                       R"({"subtitle_order": "source_top", "_edited_fields": ["subtitle_order"]})"));
    runner = [&](const std::string& id, std::stop_token) -> Result<RunOutcome> {
        CHECK(id == project);
        CHECK(load_project_record(id).value()["subtitle_order"] == "source_top");
        (void)update_project_status(id, ProjectStatus::Completed);
        return {};
    };
    CHECK(queue->batch_retry_item(item(0).id).error() == "Can only retry failed or cancelled items");
    REQUIRE(queue->batch_retry_item(item(3).id));
    start();
    wait();
    CHECK(item(3).status == BatchItemStatus::Completed);
    queue->batch_clear_finished();
    CHECK(queue->batch_get_queue().items.empty());
}

TEST_CASE_FIXTURE(Fixture, "A cancel ends the film in hand; a run that was started by hand comes first")
{
    add({"one.mp4", "two.mp4", "three.mp4"});
    runner = [](const std::string& id, std::stop_token stop) -> Result<RunOutcome> {
        wait_for(stop, 20s);
        (void)update_project_status(id, ProjectStatus::Cancelled);
        return std::unexpected(user_cancelled_error());
    };
    const std::string by_hand =
        create_project_files({{"name", "By hand"}, {"source_file", film("x.mp4")}}).value()["id"];
    REQUIRE(runs.open_pipeline_run(by_hand));
    start();
    CHECK(queue->batch_start().error() == "[ERR_QUEUE_RUNNING] Queue is already running");
    while (!item(0).project_id)
        std::this_thread::sleep_for(5ms);
    CHECK(runs.running_project() == by_hand);
    while (item(0).current_step != "Waiting to start")
        std::this_thread::sleep_for(5ms);
    CHECK(any_job_at_work()); // so that quitting asks
    CHECK(queue->batch_remove_item(item(0).id).error() == "Cannot remove a running item");
    REQUIRE(queue->batch_remove_item(item(1).id));

    runs.request_pipeline_cancel(by_hand);
    while (runs.running_project() != item(0).project_id)
        std::this_thread::sleep_for(5ms);
    queue->batch_cancel();
    wait();
    CHECK(story() == "one cancelled, three pending");
    CHECK_FALSE(runs.running_project());
}

TEST_CASE_FIXTURE(Fixture, "After a refused sign-in the queue rests, and goes on with the next one")
{
    on_user_changed([&] { queue->follow_user(); });
    add({"one.mp4", "two.mp4"});
    std::atomic<bool> is_signed_in = false;
    runner = [&](const std::string& id, std::stop_token) -> Result<RunOutcome> {
        (void)update_project_status(id, is_signed_in ? ProjectStatus::Completed : ProjectStatus::Failed);
        (void)update_project_fields(id, {{"error_message", "translation: [ERR_AUTH_REQUIRED] Refused"}});
        return {};
    };
    start();
    wait();
    CHECK(story() == "one pending, two pending");
    CHECK(events.payloads("batch_queue_complete")[0]["needs_login"] == true);
    const auto project = item(0).project_id;

    is_signed_in = true;
    switch_to_guest(); // the user of this test
    starts++;
    wait();
    CHECK(story() == "one completed, two completed");
    CHECK(item(0).project_id == project);
}

TEST_CASE_FIXTURE(Fixture, "The queue outlives the program, and a damaged file is kept")
{
    add({"one.mp4", "two.mp4"});
    Json stored = read_json_file(file).value();
    stored["running"] = true;
    stored["current_item_id"] = stored["items"][1]["id"];
    stored["items"][0]["status"] = Json{{"failed", "in an older version's words"}};
    stored["items"][1].update({{"status", "running"}, {"progress_pct", 40}, {"project_id", "p"}});
    REQUIRE(write_file(file, json_text(stored)));
    queue.emplace(runs, tasks);
    CHECK(story() == "one failed, two pending");
    CHECK(item(1).project_id == "p");
    CHECK(item(1).progress_pct == 0);
    CHECK_FALSE(queue->batch_get_queue().running);

    {
        NoFileOpens trouble; // which passes: nothing may take the file's place meanwhile
        queue.emplace(runs, tasks);
        queue->batch_clear_finished();
        CHECK(queue->batch_get_queue().items.empty());
    }
    CHECK(story() == "one failed, two pending");

    stored["items"][0]["status"] = "interrupted";
    REQUIRE(write_file(file, json_text(stored)));
    queue.emplace(runs, tasks);
    CHECK(queue->batch_get_queue().items.empty());
    add({"three.mp4"});
    CHECK(folder_entries(file.parent_path()).size() == 3); // the projects, the queue, and what it was

    fs::remove(file);
    fs::create_directories(file / "in its place"); // so that nothing can be stored
    CHECK_FALSE(queue->batch_enqueue({film("four.mp4")}, config));
    CHECK_FALSE(queue->batch_remove_item(item(0).id));
    CHECK(story() == "three pending");
}

TEST_CASE_FIXTURE(Fixture,
                  "A film whose project was made right before the program was killed gets no second one")
{
    add({"one.mp4"});
    start();
    wait();
    Json stored = read_json_file(file).value();
    stored["items"][0].update({{"status", "running"}, {"project_id", nullptr}});
    REQUIRE(write_file(file, json_text(stored)));
    queue.emplace(runs, tasks);
    start();
    wait();
    CHECK(story() == "one completed");
    CHECK(list_project_records(ProjectType::VideoTransQuick).size() == 1);
}

TEST_CASE_FIXTURE(Fixture, "Each user has a queue of their own")
{
    on_user_data_moved([&](const std::vector<MovedPath>& moved) { queue->follow_moved_data(moved); });
    on_user_changed([&] { queue->follow_user(); });
    add({"guest.mp4", "later.mp4"});
    switch_to_user("ann@example.org"); // who has none yet
    CHECK(story() == "guest pending, later pending");

    runner = [](const std::string& id, std::stop_token) -> Result<RunOutcome> {
        switch_to_user("ben@example.org");
        (void)update_project_status(id, ProjectStatus::Completed);
        return {};
    };
    start();
    wait();
    while (!queue->batch_get_queue().items.empty())
        std::this_thread::sleep_for(5ms);
    add({"ben.mp4"});
    switch_to_user("ann@example.org");
    CHECK(story() == "guest completed, later pending");
    switch_to_user("ben@example.org");
    CHECK(story() == "ben pending");
}
