// Recognised subtitles corrected by the maker's service: misheard words, punctuation, wording.
#pragma once

#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "translation/service_task.h"

struct CorrectedTexts {
    std::vector<std::string> texts; // one for each text given, in the same order
    std::size_t fallback_count = 0; // how many of those that say something stayed as they were
};

// `language` is a code. A service that fails leaves texts as they are; the only error is "cancelled".
Result<CorrectedTexts> correct_subtitle_texts(
    const TranslationClient& client, const std::vector<std::string>& texts, std::string_view language,
    const std::function<void(std::size_t done, std::size_t total)>& progress, std::stop_token stop);
