#include <algorithm>

#include "base/events.h"
#include "base/jobs.h"
#include "base/log.h"
#include "base/tasks.h"
#include "commands/tables.h"
#include "download/past_downloads.h"
#include "pipeline/pipeline.h"
#include "pipeline/step_marks.h"
#include "projects/project.h"
#include "projects/project_sync.h"
#include "projects/project_view.h"
#include "projects/thumbnail.h"
#include "removal/removal_tools.h"
#include "shell/window_shell.h"
#include "speakers/speaker.h"

namespace {

PageAccess access_for(const CallContext& call)
{
    return {[&](const fs::path& file) { call.shell.allow_file(file); },
            [&](const fs::path& folder, bool recursive) { call.shell.allow_directory(folder, recursive); }};
}

// What a killed program had at work is put right when the next one starts, unless its disk was away then.
// True when there was something.
bool put_right_if_interrupted(const std::string& id)
{
    if (!is_work_interrupted(id))
        return false;
    recover_stale_projects(pipeline_runs());
    recover_interrupted_tools();
    recover_interrupted_downloads();
    return true;
}

Json answer_projects(std::optional<std::int32_t> type, const PageAccess& access)
{
    Json projects = list_projects(type, access);
    auto was_interrupted = [](const Json& project) { // the disk is asked only about those that speak of work
        const ProjectStatus status{member_or(project, "status", 0)};
        return (is_step_running(status) || status == ProjectStatus::Processing) &&
               put_right_if_interrupted(member_or(project, "id", ""));
    };
    return std::ranges::any_of(projects, was_interrupted) ? list_projects(type, access) : projects;
}

// Null when no project has the id.
Result<Json> answer_project(const CallContext& call, const std::string& id)
{
    put_right_if_interrupted(id);
    Json project = get_project(id, access_for(call));
    if (project.is_null())
        TRY(check_project_in_reach(id));
    return project;
}

Result<Json> answer_status(const std::string& id)
{
    put_right_if_interrupted(id);
    std::optional<Json> record = load_project_record(id);
    if (!record) {
        TRY(check_project_in_reach(id));
        return Json();
    }
    auto status = static_cast<std::int32_t>(member_or<std::int64_t>(*record, "status", 0));
    auto complete_step = static_cast<std::int32_t>(member_or<std::int64_t>(*record, "complete_step", 0));
    return Json{{"id", id},
                {"status", status},
                {"complete_step", complete_step},
                {"status_desc", project_status_text(status)}};
}

std::optional<JsonRecord> answer_video_path(const CallContext& call, const std::string& id,
                                            const std::string& video)
{
    std::optional<fs::path> file = find_project_video(id, video, access_for(call));
    return file ? std::optional(JsonRecord{{"path", file->string()}}) : std::nullopt;
}

void extract_thumbnail_later(const Json& record)
{
    if (project_type_of(record) == ProjectType::VideoDownload) // nothing to see yet
        return;
    background_tasks().spawn("thumbnail", [id = record.at("id").get<std::string>()](std::stop_token stop) {
        if (Result<std::string> made = extract_project_thumbnail(id, stop); !made)
            log_warn("lumastra_lib::services::project", "[Project] No thumbnail for {}: {}", id,
                     made.error());
    });
}

constexpr std::string_view CREATION = "project creation"; // the kind of job; its key is the project's name

// Copying the film may take minutes. Answers null once it was cancelled.
Result<Json> create_project(const CallContext& call, const Json& data)
{
    const std::string name = member_or(data, "name", "");
    Job job(CREATION, name, call.stop);
    Result<Json> made = create_project_files(data, job.stop(), [&](int percent) {
        emit_event("project-creation", {{"name", name}, {"percent", percent}});
    });
    if (!made && job.stop().stop_requested())
        return Json();
    if (made) {
        extract_thumbnail_later(*made);
        sync_new_project(*made);
    }
    return made;
}

Result<> delete_project(const std::string& id)
{
    TRY(delete_project_files(id));
    sync_project_delete(id);
    return {};
}

Result<JsonRecord> rename_project(const std::string& id, const std::string& name)
{
    TRY(rename_project_files(id, name));
    sync_project_rename(id, name);
    return JsonRecord{{"id", id}, {"name", name}};
}

// A number that names no state is stored as "not created".
Result<> set_project_status(const std::string& id, std::int32_t status)
{
    bool known = status >= 1 && status <= std::to_underlying(ProjectStatus::VideoInfoParsed);
    return update_project_status(id, known ? ProjectStatus{status} : ProjectStatus::NotCreated);
}

Result<std::optional<SpeakerAnalysis>> get_speaker_analysis(const std::string& id)
{
    std::optional<fs::path> folder = project_dir_by_id(id);
    if (!folder)
        return project_not_found(id);
    return load_speaker_analysis(*folder);
}

}

std::vector<Command> project_commands()
{
    return {
        command("list_projects", Runs::Inline, {"projectType"},
                [](const CallContext& call, std::optional<std::int32_t> type) -> Result<JsonRecord> {
                    TRY(check_projects_folder());
                    return JsonRecord{{"projects", answer_projects(type, access_for(call))}};
                }),
        command("get_project", Runs::Inline, {"projectId"}, answer_project),
        command("get_project_status", Runs::Inline, {"projectId"}, answer_status),
        command("get_project_video_path", Runs::Inline, {"projectId", "videoType"}, answer_video_path),
        command("update_project_status", Runs::Inline, {"projectId", "status"}, set_project_status),
        command("update_project_fields", Runs::Inline, {"projectId", "fields"}, update_project_fields),
        command("delete_project", Runs::Task, {"projectId"}, delete_project),
        command("rename_project", Runs::Task, {"projectId", "newName"}, rename_project),
        command("create_project", Runs::Task, {"data"}, create_project),
        command("cancel_project_creation", Runs::Inline, {"name"},
                [](const std::string& name) { return cancel_job(CREATION, name); }),
        command("extract_project_thumbnail", Runs::Task, {"projectId"},
                [](const CallContext& call, const std::string& id) -> Result<std::string> {
                    std::string picture = TRY(extract_project_thumbnail(id, call.stop));
                    call.shell.allow_file(picture);
                    return picture;
                }),
        command("get_speaker_analysis", Runs::Task, {"projectId"}, get_speaker_analysis),
    };
}
