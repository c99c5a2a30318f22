// Processing a project: the front-end's commands, and the runs of this program.
#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "pipeline/run_control.h"

// The one that the commands, the batch queue and the question before quitting ask.
RunControl& pipeline_runs();

// The project that is being processed. A run whose record tells its end already is waited for: it only lets
// go.
std::optional<std::string> project_at_work(RunControl& runs);

// Commits what the editor left pending and starts; the run goes on from the last finished step.
Result<> start_pipeline(RunControl& runs, const std::string& project_id);

// Runs the step and all after it again. A run of this very project is cancelled first.
Result<> retry_pipeline_step(RunControl& runs, const std::string& project_id, const std::string& step_key,
                             std::stop_token stop = {});

// Puts the project's progress back into the taskbar, when it is being processed.
Result<> restore_dock_progress(const std::string& project_id);
