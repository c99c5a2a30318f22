// Errors that the pages report. They stay on this machine, in the folder for errors:
//
//   <year>/<month>/<day>/<id>.json              a report for each
//   index.json                                  the newest 1000
//   by_user/<user>.json, by_type/<category>.json    the ids of the newest 200 of each
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "records/dated_records.h"

Result<std::string> report_error(const Json& data); // gives the report's id
PageOfEntries list_errors(const std::optional<std::string>& user, const std::optional<std::string>& category,
                          std::optional<std::uint64_t> limit, std::optional<std::uint64_t> offset);
Json get_error(const std::string& id); // null when it cannot be read
