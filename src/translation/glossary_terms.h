// Whether translations say what the glossary wants them to say.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "records/glossary.h"

// Whole words are found also where a script puts no blanks between them; else a part of a word is enough, so
// that inflected forms count.
bool glossary_term_matches(std::string_view text, std::string_view term, bool case_sensitive,
                           bool whole_word);

// Tells the log which lines lack the translation of a term; both lists have one text for each line.
void log_missing_terms(std::span<const GlossaryEntry> glossary, std::span<const std::string> sources,
                       std::span<const std::string> translations);
