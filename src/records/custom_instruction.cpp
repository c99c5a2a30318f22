#include "records/custom_instruction.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "records/user_record.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::custom_instruction";
constexpr const char* FAILED = "ERR_PRESET_NOT_FOUND";

using Preset = CustomInstructionPreset;
using PresetText = std::pair<const char*, std::string Preset::*>;

constexpr PresetText REQUIRED_TEXTS[] = {{"name", &Preset::name}, {"instruction", &Preset::instruction}};
constexpr PresetText OPTIONAL_TEXTS[] = {{"source_lang", &Preset::source_lang},
                                         {"target_lang", &Preset::target_lang},
                                         {"style", &Preset::style},
                                         {"domain", &Preset::domain}};

UserRecords<Preset> presets("custom_instructions");

Result<> check_preset_id(const std::string& id)
{
    if (id.empty())
        return failure("Preset ID cannot be empty");
    if (!is_plain_name(id)) {
        log_warn(LOG, "[CustomInstruction] Invalid preset ID: {}", id);
        return coded_failure(FAILED, "Invalid preset ID");
    }
    return {};
}

// Nothing when there is no such preset, or none that can be read.
std::optional<Preset> load_preset(const std::string& id)
{
    if (!check_preset_id(id))
        return {};
    Result<std::optional<Preset>> preset = presets.load(id);
    if (!preset) {
        log_error(LOG, "[CustomInstruction] Preset {} is on disk but unreadable ({}): {}", id,
                  presets.file_of(id).string(), preset.error());
        return {};
    }
    return *std::move(preset);
}

Result<> save_preset(const Preset& preset)
{
    if (Result<> saved = presets.save(preset); !saved) {
        log_error(LOG, "[CustomInstruction] Failed to write: {}", saved.error());
        return coded_failure(FAILED, "Failed to save preset: {}", saved.error());
    }
    return {};
}

bool suits(const std::string& preset_language, const std::optional<std::string>& wanted)
{
    return preset_language.empty() || preset_language == wanted.value_or(preset_language);
}

}

void to_json(JsonRecord& json, const Preset& preset)
{
    json = {{"id", preset.id},
            {"name", preset.name},
            {"instruction", preset.instruction},
            {"source_lang", preset.source_lang},
            {"target_lang", preset.target_lang},
            {"style", preset.style},
            {"domain", preset.domain},
            {"created_at", preset.created_at},
            {"updated_at", preset.updated_at}};
}

Result<> from_json_strict(const Json& value, Preset& out)
{
    out.id = TRY(required_member<std::string>(value, "id"));
    for (auto [key, text] : REQUIRED_TEXTS)
        out.*text = TRY(required_member<std::string>(value, key));
    for (auto [key, text] : OPTIONAL_TEXTS)
        out.*text = TRY(optional_member<std::string>(value, key)).value_or("");
    out.created_at = TRY(required_member<std::string>(value, "created_at"));
    out.updated_at = TRY(required_member<std::string>(value, "updated_at"));
    return {};
}

std::vector<Preset> list_custom_instructions(const std::optional<std::string>& source_lang,
                                             const std::optional<std::string>& target_lang)
{
    int unreadable = 0;
    std::vector<Preset> listed = presets.list([&](const fs::path& file, const ErrorText& reason) {
        ++unreadable;
        log_error(LOG,
                  "[CustomInstruction] Preset '{}' is on disk but unreadable ({}): {} — it is hidden from "
                  "this list, and the id is still retrievable from that file",
                  file.stem().string(), file.string(), reason);
    });
    std::erase_if(listed, [&](const Preset& preset) {
        return !suits(preset.source_lang, source_lang) || !suits(preset.target_lang, target_lang);
    });
    if (listed.empty() && unreadable > 0)
        log_error(
            LOG,
            "[CustomInstruction] The preset list is empty because {} file(s) under {} could not be read "
            "— an empty library and a damaged one are different facts",
            unreadable, presets.folder().string());
    return listed;
}

Result<Preset> create_custom_instruction(const Json& data)
{
    Preset preset;
    for (auto [key, text] : REQUIRED_TEXTS) {
        Result<std::string> given = required_member<std::string>(data, key);
        if (!given)
            return coded_failure(FAILED, "Missing {} field", key);
        preset.*text = *std::move(given);
    }
    for (auto [key, text] : OPTIONAL_TEXTS)
        take_text(data, key, preset.*text);
    preset.id = random_uuid();
    preset.created_at = preset.updated_at = utc_timestamp_now();
    if (std::error_code error = presets.create_folder_for(preset.id)) {
        log_error(LOG, "[CustomInstruction] Failed to create directory: {}", error.message());
        return coded_failure(system_error(error).kind, FAILED, "Failed to save preset");
    }
    TRY(save_preset(preset));
    log_info(LOG, "[CustomInstruction] Created: {} ({})", preset.name, preset.id);
    return preset;
}

Result<Preset> update_custom_instruction(const std::string& id, const Json& data)
{
    auto held = presets.lock();
    std::optional<Preset> preset = load_preset(id);
    if (!preset)
        return coded_failure(FAILED, "Preset not found");
    preset->id = id;
    for (auto [key, text] : REQUIRED_TEXTS)
        take_text(data, key, (*preset).*text);
    for (auto [key, text] : OPTIONAL_TEXTS)
        take_text(data, key, (*preset).*text);
    preset->updated_at = utc_timestamp_now();
    TRY(save_preset(*preset));
    log_info(LOG, "[CustomInstruction] Updated: {} ({})", preset->name, id);
    return *std::move(preset);
}

Result<> delete_custom_instruction(const std::string& id)
{
    TRY(check_preset_id(id));
    std::error_code error;
    bool was_there = presets.remove(id, error);
    if (error) {
        log_error(LOG, "[CustomInstruction] Failed to delete: {}", error.message());
        return coded_failure(FAILED, "Failed to delete preset");
    }
    if (!was_there)
        return coded_failure(FAILED, "Preset not found");
    log_info(LOG, "[CustomInstruction] Deleted: {}", id);
    return {};
}

TranslationSettings read_translation_settings(const Json& record)
{
    Json settings = member_or(record, "translation_settings", Json());
    if (settings.is_object())
        return {member_or(settings, "style", ""), member_or(settings, "domain", ""),
                member_or(settings, "custom_instructions", "")};
    return {member_or(record, "translation_style", ""), member_or(record, "translation_domain", ""),
            member_or(record, "custom_instructions", "")};
}
