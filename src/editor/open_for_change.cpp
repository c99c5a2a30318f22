#include "editor/open_for_change.h"

#include "base/error_text.h"
#include "pipeline/pipeline.h"

Result<EditedProject> open_for_change(const std::string& id)
{
    Result<EditedProject> project = coded_failure("ERR_PIPELINE_BUSY", "The project is being processed");
    project_at_work(pipeline_runs()); // so that one that has ended lets go first
    // No run begins in between: it would wait for the project, and then find the change whole.
    pipeline_runs().hold([&](const std::optional<std::string>& running) {
        if (running != id)
            project = open_edited_project(id);
    });
    return project;
}
