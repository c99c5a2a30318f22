// Every run, whoever starts it, begins with what the editor left pending.
#pragma once

#include <string>

#include "base/result.h"

enum class EditedLines { Commit, Leave };

// Makes the pending changes the project's own, and lowers the mark of the last finished step so that every
// step runs again that they concern.
Result<> take_edits(const std::string& project_id, EditedLines lines = EditedLines::Commit);
