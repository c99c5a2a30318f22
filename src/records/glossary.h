// Glossaries: terms of one language pair, and the translation that each must get.
// <current user's folder>/glossaries/<id>/glossary.json
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

struct GlossaryEntry {
    std::string source;
    std::string target;
    bool case_sensitive = false;
    bool whole_word = true;

    bool operator==(const GlossaryEntry&) const = default;
};

struct Glossary {
    std::string id;
    std::string name;
    std::string source_lang; // "" fits every language, as does target_lang
    std::string target_lang;
    std::vector<GlossaryEntry> entries;
    std::string created_at; // utc_timestamp_now()
    std::string updated_at;
};

void to_json(JsonRecord& json, const GlossaryEntry& entry);
void to_json(JsonRecord& json, const Glossary& glossary);
Result<> from_json_strict(const Json& value, GlossaryEntry& out);
Result<> from_json_strict(const Json& value, Glossary& out);

// The one changed last comes first. A filter keeps the glossaries of exactly that language.
std::vector<Glossary> list_glossaries(const std::optional<std::string>& source_lang,
                                      const std::optional<std::string>& target_lang);

// `data` has name, source_lang, target_lang and, if it likes, entries. An update keeps what is not given.
Result<Glossary> create_glossary(const Json& data);
Result<Glossary> update_glossary(const std::string& id, const Json& data);
Result<> delete_glossary(const std::string& id);

Result<Glossary> import_glossary_csv(const std::string& file, const std::string& name,
                                     const std::string& source_lang, const std::string& target_lang);
Result<> export_glossary_csv(const std::string& id, const std::string& file);

// The terms that a translation of the project must keep to: those of its glossaries that fit its languages,
// in their order, each once. A glossary that is gone or damaged is logged and left out; one that cannot be
// read just now fails.
Result<std::vector<GlossaryEntry>> collect_glossary_terms(const Json& record);
// The same for the project as the editor shows it; none when something cannot be read.
std::vector<GlossaryEntry> collect_project_glossaries(const std::string& project_id);
