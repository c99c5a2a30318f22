// All lines translated anew, so that names and forms of address stay the same throughout. What the user
// worded by hand stays.
#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "translation/translate.h"

struct RetranslationOrder {
    std::vector<std::string> texts, current; // of each line: the film's words, and their translation
    std::vector<std::uint64_t> rearranged;   // places, from 0, of lines that were merged or split
    bool include_edited = false;             // the user's own wording is translated anew too
};

struct Retranslation {
    TranslatedTexts translated;
    std::vector<std::size_t> locked; // places, from 0, of lines that kept the user's wording
    std::size_t by_hand = 0;         // how many lines have it, kept or not
};

// Changes no subtitles: the page shows the new texts and saves them.
Result<Retranslation> retranslate_all(const std::string& project_id, const RetranslationOrder& order,
                                      std::stop_token stop = {});
