// Walks a flow's table: skips what is done, writes status, marks and failures into the project's record, and
// tells the pages.
#pragma once

#include <stop_token>
#include <string>

#include "pipeline/flow.h"
#include "pipeline/run_control.h"

Result<RunOutcome> run_flow(const Flow& flow, const std::string& project_id, std::stop_token stop,
                            const RunSurroundings& surroundings);
