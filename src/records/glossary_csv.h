// Glossaries as tables that spreadsheets read and write: source, target, case_sensitive, whole_word.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/glossary.h"

// Fields stand between commas, semicolons or tabs, whichever fits the first lines best. A first line of
// column names is left out, and so is, with a warning, every line that has one field only.
std::vector<GlossaryEntry> parse_glossary_csv(std::string_view text);

std::string glossary_csv_text(std::span<const GlossaryEntry> entries);
