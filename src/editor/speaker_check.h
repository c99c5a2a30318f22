#pragma once

#include <string>
#include <vector>

#include "base/result.h"

// The speakers who are to speak with their own voice and say too little in the film to be imitated.
Result<std::vector<std::string>> check_clone_references(const std::string& project_id);
