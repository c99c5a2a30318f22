// Masks the secrets in a log before it leaves the log folder.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Works on bytes: everything but the secrets stays as it is, also what is no text.
std::string scrub_log(std::string_view log);
std::string scrub_log_line(std::string_view line);

// The same for every text in a record, however deep; a member named like a secret is masked whole.
void scrub_record(Json& record);
