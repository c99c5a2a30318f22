// All lines translated anew, so that names and forms of address stay the same throughout. What the user
// worded by hand stays.
#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

struct RetranslationOrder {
    std::vector<std::string> texts, current; // of each line: the film's words, and their translation
    std::vector<std::uint64_t> rearranged;   // places, from 0, of lines that were merged or split
    bool include_edited = false;             // the user's own wording is translated anew too
};

// Changes no subtitles: the page shows the new texts and saves them. "translated" has one for each line,
// "locked" the places, from 0, of those that were kept, "fallback" those, from 1, that the service left out.
Result<JsonRecord> retranslate_all(const std::string& project_id, const RetranslationOrder& order,
                                   std::stop_token stop = {});
