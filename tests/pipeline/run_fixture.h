// A project and the surroundings of its run, all recorded.
#pragma once

#include <doctest/doctest.h>

#include <algorithm>

#include "base/files.h"
#include "pipeline/run_flow.h"
#include "projects/project.h"
#include "support/temporary_folder.h"

struct RunFixture {
    std::string id;
    fs::path folder;
    RunSurroundings surroundings;

    explicit RunFixture(Json data = Json::object())
    {
        static int count = 0;
        write_file(sources / "talk.mp4", "a film").value();
        data.update(
            {{"name", fmt::format("Talk {}", ++count)}, {"source_file", (sources / "talk.mp4").string()}});
        if (!data.contains("project_type"))
            data["project_type"] = 3;
        id = create_project_files(data).value()["id"];
        folder = *project_dir_by_id(id);
        surroundings = {
            .probe = [](auto&) -> Result<MediaInfo> {
                return MediaInfo{.video = VideoStream{}, .has_audio = true};
            },
            .send =
                [this](PipelineEvent event) {
                    std::lock_guard held(lock);
                    events.push_back(std::move(event));
                },
            .taskbar = [this](std::optional<int> percent) { taskbar = percent.value_or(-1); },
            .notify = [this](auto& title, auto& text, auto) -> Result<> {
                notice = title + ": " + text;
                return {};
            },
            .log_operation = [](auto&&...) {},
            .sync_status = [this](auto&, ProjectStatus status) { synced = status; },
            .upload_error = [](auto&&...) {},
        };
    }
    RunFixture(const RunFixture&) = delete;

    Json record() const { return load_project_record(id).value(); }
    ProjectStatus status() const { return ProjectStatus{record()["status"].get<int>()}; }
    int mark() const { return record()["complete_step"]; }
    void set(const Json& fields) { update_project_fields(id, fields).value(); }

    // "subtitle_burn running", "flow_finished": without the progress.
    std::vector<std::string> story() const
    {
        std::lock_guard held(lock);
        std::vector<std::string> told;
        for (const PipelineEvent& event : events)
            if (event["event"] == "status_updated")
                told.push_back(fmt::format("{} {}", event["ui_key"].get<std::string>(),
                                           event["status"].get<std::string>()));
            else if (event["event"] != "step_progress")
                told.push_back(event["event"]);
        return told;
    }

    // For a step's function alone; must not outlive this.
    StepContext context(std::string_view step, std::stop_token stop = {})
    {
        progress.emplace(id, PipelineProgress(flow_of(project_type_of(record())), record()), true,
                         surroundings);
        return {step,
                id,
                folder,
                folder / "video/talk.mp4",
                MediaInfo{.video = VideoStream{}},
                record(),
                stop,
                *progress,
                surroundings,
                hand_over};
    }

    TemporaryFolder sources;
    HandOver hand_over;
    std::optional<ProgressReporter> progress;
    mutable std::mutex lock;
    std::vector<PipelineEvent> events; // guarded by lock
    std::atomic<int> taskbar = -2;
    std::string notice;
    std::optional<ProjectStatus> synced;
};
