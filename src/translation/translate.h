// Subtitle texts translated by the maker's service, line by line.
#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "records/custom_instruction.h"
#include "records/glossary.h"
#include "translation/service_task.h"

struct TranslationWishes {
    std::string source_language, target_language; // codes, such as "ja" and "zh-CN"
    std::vector<GlossaryEntry> glossary = {};
    TranslationSettings settings = {};
};

// What there is already: a whole translation that is to become a better one, or single lines by the user.
struct CurrentTranslation {
    std::vector<std::string> texts;  // one for each line, blank where there is none
    std::vector<std::size_t> locked; // places, from 0, of the lines that keep their text
};

struct TranslatedTexts {
    std::vector<std::string> texts; // one for each line, in the same order
    // Places, from 1, of lines that the service left out. They keep their current text, else that of the
    // source.
    std::vector<std::size_t> fallbacks;
    std::optional<ErrorText> error; // why the service gave up; the lines it did not reach are fallbacks
};

using LineProgress = std::function<void(std::size_t done, std::size_t total)>;

// Blocks. Fails only when the token was stopped, also during the last lines: then nothing counts as
// translated.
Result<TranslatedTexts> translate_cue_texts(const TranslationClient& client,
                                            const std::vector<std::string>& texts,
                                            const TranslationWishes& wishes, const LineProgress& progress,
                                            std::stop_token stop,
                                            const std::optional<CurrentTranslation>& current = {});

// A file of its own, which belongs to no project. The lines keep their times.
Result<TranslatedTexts> translate_srt(const std::string& input, const std::string& output,
                                      const std::string& source_language, const std::string& target_language,
                                      std::stop_token stop = {});
