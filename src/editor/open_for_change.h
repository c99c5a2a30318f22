#pragma once

#include <string>

#include "projects/project_edit.h"

// What every change of the editor's begins with. While a run of its own works on the project, its lines,
// voices and settings are the run's: "[ERR_PIPELINE_BUSY] ...".
Result<EditedProject> open_for_change(const std::string& project_id);
