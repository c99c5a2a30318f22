// Instructions for the translator: the user's library of presets, and what one project asks for.
// <current user's folder>/custom_instructions/<id>.json
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

struct CustomInstructionPreset {
    std::string id;
    std::string name;
    std::string instruction;
    std::string source_lang; // "" fits every language, as does target_lang
    std::string target_lang;
    std::string style;
    std::string domain;
    std::string created_at; // utc_timestamp_now()
    std::string updated_at;
};

void to_json(JsonRecord& json, const CustomInstructionPreset& preset);
Result<> from_json_strict(const Json& value, CustomInstructionPreset& out);

// The one changed or used last comes first. A filter keeps the presets of that language and of any.
std::vector<CustomInstructionPreset> list_custom_instructions(const std::optional<std::string>& source_lang,
                                                              const std::optional<std::string>& target_lang);

// `data` has name and instruction and, if it likes, the other texts. An update keeps what is not given;
// without anything it marks the preset as just used.
Result<CustomInstructionPreset> create_custom_instruction(const Json& data);
Result<CustomInstructionPreset> update_custom_instruction(const std::string& id, const Json& data);
Result<> delete_custom_instruction(const std::string& id);

struct TranslationSettings {
    std::string style;
    std::string domain;
    std::string custom_instructions;
};

// From a project's record, whose older form has the three as members of its own.
TranslationSettings read_translation_settings(const Json& record);
