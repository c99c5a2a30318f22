// What a project's record says about its processing: the mark of the last finished step, the status, and the
// failure of the last run.
#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "projects/project_type.h"

class RunControl;
struct Flow;
struct FlowStep;

// Which step failed (empty: none in particular) and why.
struct StepFailure {
    std::string step;
    std::string error;
};
// The status that a run leaves, together with its reason.
void record_run_end(const std::string& project_id, ProjectStatus status,
                    const std::optional<StepFailure>& failure = {});

Result<> set_complete_step(const std::string& project_id, int ordinal);
// The same for what is to be made anew. An end status goes with it: the old film is not that of the new
// words.
Result<> go_back_to_step(const std::string& project_id, int ordinal);
// The mark that makes this step the next to run.
int ordinal_before(const Flow& flow, const FlowStep& step);

// The status of a project of which nothing runs: that of its last finished step.
ProjectStatus resting_status(const Json& record);

// Clears the failure and an end status (completed, cancelled, failed), so that the record reads as one at
// work.
void forget_last_run(const std::string& project_id);

// Projects that a crash left "running" get their resting status, so that they can be continued.
void recover_stale_projects(RunControl& runs);
