#include "pipeline/step_marks.h"

#include <algorithm>

#include "base/log.h"
#include "pipeline/flow.h"
#include "pipeline/log.h"
#include "pipeline/run_control.h"
#include "pipeline/step_plan.h"
#include "projects/project.h"

namespace {

// Older versions of dubbing projects stored status codes in place of ordinals.
ProjectStatus resting_status_of_old_mark(int mark)
{
    constexpr std::pair<int, int> STATUS[] = {{3, 4},   {7, 8},  {17, 17}, {18, 17}, {21, 8},
                                              {22, 22}, {23, 8}, {24, 24}, {28, 28}};
    auto found = std::ranges::find(STATUS, mark, &std::pair<int, int>::first);
    return found == std::end(STATUS) ? ProjectStatus::Created : ProjectStatus{found->second};
}

void forget_end(Json& record)
{
    if (has_ended(ProjectStatus{member_or(record, "status", 0)}))
        record["status"] = resting_status(record);
}

}

void record_run_end(const std::string& project_id, ProjectStatus status,
                    const std::optional<StepFailure>& failure)
{
    store_project_fields_surely(project_id, {{"status", status},
                                             {"failed_step", failure ? Json(failure->step) : Json()},
                                             {"error_message", failure ? Json(failure->error) : Json()}});
}

Result<> set_complete_step(const std::string& project_id, int ordinal)
{
    return change_project(project_id, [&](Json& record) { record["complete_step"] = ordinal; });
}

Result<> go_back_to_step(const std::string& project_id, int ordinal)
{
    return change_project(project_id, [&](Json& record) {
        record["complete_step"] = ordinal;
        forget_end(record);
    });
}

int ordinal_before(const Flow& flow, const FlowStep& step)
{
    auto place = std::ranges::find(flow.steps, step.ordinal, &FlowStep::ordinal);
    return place == flow.steps.begin() ? 0 : std::prev(place)->ordinal;
}

ProjectStatus resting_status(const Json& record)
{
    const Flow& flow = flow_of(project_type_of(record));
    int ordinal = completed_ordinal(record);
    auto last = std::ranges::find(flow.steps, ordinal, &FlowStep::ordinal);
    if (last == flow.steps.end())
        return resting_status_of_old_mark(ordinal);
    const PauseRule* pause = last->rules.pause;
    return pause ? pause->rests_as.value_or(last->done) : last->done;
}

void forget_last_run(const std::string& project_id)
{
    auto written = change_project(project_id, [](Json& record) {
        record["failed_step"] = record["error_message"] = nullptr;
        forget_end(record);
    });
    if (!written)
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to clear the last run's end of {}: {}", project_id,
                 written.error());
}

void recover_stale_projects(RunControl& runs)
{
    runs.hold([](const std::optional<std::string>& running) {
        for (ProjectType type : {ProjectType::VideoTrans, ProjectType::VideoTransQuick,
                                 ProjectType::VideoSubtitle, ProjectType::VideoDub})
            for (const auto& listed : list_project_records(type)) {
                const Json& record = *listed;
                std::string id = member_or(record, "id", "");
                auto status = ProjectStatus{member_or(record, "status", 0)};
                if (id.empty() || id == running || !is_step_running(status))
                    continue;
                ProjectStatus resting = resting_status(record);
                log_info(PIPELINE_LOG,
                         "[Pipeline] Recovering stale state: project {} status {} -> {} (complete_step={})",
                         id, std::to_underlying(status), std::to_underlying(resting),
                         member_or(record, "complete_step", 0));
                store_project_fields_surely(id, {{"status", resting}});
            }
    });
    log_info("lumastra_lib", "[App] Stale state recovery completed");
}
