#include "commands/tables.h"
#include "pipeline/pipeline.h"

std::vector<Command> pipeline_commands()
{
    return {
        command("start_pipeline", Runs::Task, {"projectId"},
                [](const std::string& id) { return start_pipeline(pipeline_runs(), id); }),
        command("cancel_pipeline", Runs::Task, {"projectId"},
                [](const std::string& id) { pipeline_runs().request_pipeline_cancel(id); }),
        command("retry_pipeline_step", Runs::Task, {"projectId", "stepKey"},
                [](const CallContext& call, const std::string& id,
                   const std::string& step) -> Result<JsonRecord> {
                    TRY(retry_pipeline_step(pipeline_runs(), id, step, call.stop));
                    return JsonRecord{{"success", true}};
                }),
        command("restore_dock_progress", Runs::Task, {"projectId"}, restore_dock_progress),
    };
}
