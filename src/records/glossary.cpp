#include "records/glossary.h"

#include <set>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "records/glossary_csv.h"
#include "records/user_record.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::glossary";
constexpr const char* FAILED = "ERR_GLOSSARY_FAILED";

UserRecords<Glossary> glossaries("glossaries", "glossary.json");

Result<> check_glossary_id(const std::string& id)
{
    if (id.empty()) {
        log_warn(LOG, "[Glossary] Refusing an empty glossary ID");
        return coded_failure(FAILED, "Glossary ID cannot be empty");
    }
    if (!is_plain_name(id)) {
        log_warn(LOG, "[Glossary] Invalid glossary ID: {}", id);
        return coded_failure(FAILED, "Invalid glossary ID");
    }
    return {};
}

// Nothing when there is no such glossary, or a damaged one. Fails when it cannot be read just now.
Result<std::optional<Glossary>> load_glossary(const std::string& id)
{
    if (!check_glossary_id(id))
        return std::nullopt;
    Result<std::optional<Glossary>> glossary = glossaries.load(id);
    if (glossary)
        return glossary;
    log_error(LOG, "[Glossary] Glossary {} is on disk but unusable ({}): {}", id,
              glossaries.file_of(id).string(), glossary.error());
    if (glossary.error().kind == ErrorKind::Unreadable)
        return glossary;
    return std::nullopt;
}

Result<> save_glossary(const Glossary& glossary)
{
    if (Result<> saved = glossaries.save(glossary); !saved)
        return failure("Failed to write: {}", saved.error());
    return {};
}

Result<Glossary> save_new_glossary(Glossary glossary)
{
    glossary.id = random_uuid();
    glossary.created_at = glossary.updated_at = utc_timestamp_now();
    if (std::error_code error = glossaries.create_folder_for(glossary.id))
        return failure("Failed to create directory: {}", system_error(error));
    TRY(save_glossary(glossary));
    log_info(LOG, "[Glossary] Created: {} ({})", glossary.name, glossary.id);
    return glossary;
}

Result<> take_entries(const Json& data, std::vector<GlossaryEntry>& entries)
{
    auto given = optional_member<std::vector<GlossaryEntry>>(data, "entries");
    if (!given)
        return coded_failure(FAILED, "Invalid glossary entries: {}", given.error());
    if (*given)
        entries = **std::move(given);
    return {};
}

// ---- The glossaries of a project ----

// The forms of Chinese share their glossaries.
std::string_view without_script(std::string_view language)
{
    return language.starts_with("zh-") ? "zh" : language;
}

bool language_fits(std::string_view glossary, std::string_view project)
{
    return glossary.empty() || project.empty() || without_script(glossary) == without_script(project);
}

// Two terms are one when they apply to the same words.
std::string term_key(const GlossaryEntry& entry)
{
    return fmt::format("{}:{}:{}", entry.case_sensitive ? entry.source : to_lower(entry.source),
                       entry.case_sensitive, entry.whole_word);
}

}

void to_json(JsonRecord& json, const GlossaryEntry& entry)
{
    json = {{"source", entry.source},
            {"target", entry.target},
            {"case_sensitive", entry.case_sensitive},
            {"whole_word", entry.whole_word}};
}

void to_json(JsonRecord& json, const Glossary& glossary)
{
    json = {{"id", glossary.id},
            {"name", glossary.name},
            {"source_lang", glossary.source_lang},
            {"target_lang", glossary.target_lang},
            {"entries", glossary.entries},
            {"created_at", glossary.created_at},
            {"updated_at", glossary.updated_at}};
}

Result<> from_json_strict(const Json& value, GlossaryEntry& out)
{
    out.source = TRY(required_member<std::string>(value, "source"));
    out.target = TRY(required_member<std::string>(value, "target"));
    out.case_sensitive = TRY(optional_member<bool>(value, "case_sensitive")).value_or(false);
    out.whole_word = TRY(optional_member<bool>(value, "whole_word")).value_or(true);
    return {};
}

Result<> from_json_strict(const Json& value, Glossary& out)
{
    out.id = TRY(required_member<std::string>(value, "id"));
    out.name = TRY(required_member<std::string>(value, "name"));
    out.source_lang = TRY(required_member<std::string>(value, "source_lang"));
    out.target_lang = TRY(required_member<std::string>(value, "target_lang"));
    out.entries = TRY(optional_member<std::vector<GlossaryEntry>>(value, "entries"))
                      .value_or(std::vector<GlossaryEntry>());
    out.created_at = TRY(required_member<std::string>(value, "created_at"));
    out.updated_at = TRY(required_member<std::string>(value, "updated_at"));
    return {};
}

std::vector<Glossary> list_glossaries(const std::optional<std::string>& source_lang,
                                      const std::optional<std::string>& target_lang)
{
    std::vector<Glossary> listed = glossaries.list([](const fs::path& file, const ErrorText& reason) {
        log_warn(LOG, "[Glossary] Failed to load {}: {}", file.string(), reason);
    });
    std::erase_if(listed, [&](const Glossary& glossary) {
        return glossary.source_lang != source_lang.value_or(glossary.source_lang) ||
               glossary.target_lang != target_lang.value_or(glossary.target_lang);
    });
    return listed;
}

Result<Glossary> create_glossary(const Json& data)
{
    Glossary glossary;
    for (auto [key, field] : {std::pair{"name", &Glossary::name},
                              {"source_lang", &Glossary::source_lang},
                              {"target_lang", &Glossary::target_lang}}) {
        Result<std::string> text = required_member<std::string>(data, key);
        if (!text)
            return failure("Missing {} field", key);
        glossary.*field = *std::move(text);
    }
    TRY(take_entries(data, glossary.entries));
    return save_new_glossary(std::move(glossary));
}

Result<Glossary> update_glossary(const std::string& id, const Json& data)
{
    auto held = glossaries.lock();
    std::optional<Glossary> glossary = TRY(load_glossary(id));
    if (!glossary)
        return coded_failure(FAILED, "Glossary not found");
    glossary->id = id;
    take_text(data, "name", glossary->name);
    take_text(data, "source_lang", glossary->source_lang);
    take_text(data, "target_lang", glossary->target_lang);
    TRY(take_entries(data, glossary->entries));
    glossary->updated_at = utc_timestamp_now();
    TRY(save_glossary(*glossary));
    log_info(LOG, "[Glossary] Updated: {} ({})", glossary->name, id);
    return *std::move(glossary);
}

Result<> delete_glossary(const std::string& id)
{
    TRY(check_glossary_id(id));
    std::error_code error;
    bool was_there = glossaries.remove(id, error);
    if (error) {
        log_error(LOG, "[Glossary] Failed to delete: {}", error.message());
        return coded_failure(FAILED, "Failed to delete glossary");
    }
    if (!was_there)
        return coded_failure(FAILED, "Glossary not found");
    log_info(LOG, "[Glossary] Deleted: {}", id);
    return {};
}

Result<Glossary> import_glossary_csv(const std::string& file, const std::string& name,
                                     const std::string& source_lang, const std::string& target_lang)
{
    Result<std::string> text = read_file(find_shown_file(file));
    if (!text)
        return failure("Failed to read CSV: {}", text.error());
    if (!is_valid_utf8(*text))
        return failure("Failed to read CSV: the file is not UTF-8 text");
    Glossary glossary{.name = name, .source_lang = source_lang, .target_lang = target_lang};
    glossary.entries = parse_glossary_csv(*text);
    if (glossary.entries.empty())
        return coded_failure(FAILED, "CSV file contains no valid entries");
    return save_new_glossary(std::move(glossary));
}

Result<> export_glossary_csv(const std::string& id, const std::string& file)
{
    TRY(check_glossary_id(id));
    Result<Glossary> glossary = read_user_record<Glossary>(glossaries.file_of(id));
    if (!glossary)
        return coded_failure(FAILED, "Glossary {}: {}", id, glossary.error());
    if (Result<> written = write_user_file(file, glossary_csv_text(glossary->entries)); !written)
        return failure("Failed to write CSV: {}", written.error());
    log_info(LOG, "[Glossary] Exported {} entries to {}", glossary->entries.size(), file);
    return {};
}

std::vector<GlossaryEntry> collect_project_glossaries(const std::string& project_id)
{
    Result<EditedProject> project = open_edited_project(project_id);
    if (!project) {
        log_warn(LOG, "[Glossary] Failed to open the project: {}", project.error());
        return {};
    }
    const Result<Json> record = record_with_edits(*project);
    project->lock.unlock();
    auto terms = record ? collect_glossary_terms(*record) : std::unexpected(record.error());
    if (!terms)
        log_warn(LOG, "[Glossary] Failed to read the terms: {}", terms.error());
    return std::move(terms).value_or(std::vector<GlossaryEntry>());
}

Result<std::vector<GlossaryEntry>> collect_glossary_terms(const Json& record)
{
    const std::string project_id = member_or(record, "id", "");
    const std::string source = spoken_language(record), target = target_language(record);
    std::vector<std::string> ids = member_or(record, "glossary_ids", std::vector<std::string>());
    std::vector<std::string> failed;
    std::vector<GlossaryEntry> entries;
    std::set<std::string> known;
    for (const std::string& id : ids) {
        std::optional<Glossary> glossary = TRY(load_glossary(id));
        if (!glossary) {
            failed.push_back(id);
            continue;
        }
        if (!language_fits(glossary->source_lang, source) || !language_fits(glossary->target_lang, target)) {
            log_warn(LOG,
                     "[Glossary] Skipping glossary '{}' for project {}: language mismatch (glossary: {}->{}, "
                     "project: {}->{})",
                     id, project_id, glossary->source_lang, glossary->target_lang, source, target);
            continue;
        }
        for (GlossaryEntry& entry : glossary->entries)
            if (known.insert(term_key(entry)).second)
                entries.push_back(std::move(entry));
    }
    if (!failed.empty())
        log_warn(LOG,
                 "[Glossary] Project {} references {} glossary id(s) that yielded no entries: {} (attached "
                 "glossaries: {}, translation is running without them)",
                 project_id, failed.size(), fmt::join(failed, ", "), ids.size());
    return entries;
}
