#include "pipeline/given_voices.h"

#include "base/text.h"
#include "pipeline/voice_groups.h"
#include "projects/project_facts.h"
#include "settings/config.h"
#include "voices/role_choice.h"
#include "voices/routing.h"

namespace {

bool may_clone_across_languages()
{
    Json value = get_config_value("voice_clone_cross_language");
    if (value.is_string()) {
        std::string text = to_lower(value.get<std::string>());
        return text == "true" || text == "1" || text == "yes";
    }
    return value.is_null() || (value.is_boolean() && value == true) ||
           (value.is_number_integer() && value != 0);
}

// Null when there is none.
Json given_to(const Json& project, std::string_view speaker)
{
    const Json voices = project.value("speaker_voice_map", Json());
    return voices.is_object() ? voices.value(speaker, Json()) : Json();
}

bool was_automatic(const Json& entry)
{
    return member_or(entry, "auto", false);
}

}

bool crosses_languages(const Json& project)
{
    const std::string spoken = base_language(spoken_language(project));
    const std::string target = base_language(target_language(project));
    return !spoken.empty() && !target.empty() && spoken != target;
}

bool clones_voices(const Json& project)
{
    return member_or(project, "voice_clone_mode", 1) == 1 &&
           (!crosses_languages(project) || may_clone_across_languages());
}

std::string chosen_voice(const Json& project, std::string_view speaker)
{
    const Json given = given_to(project, without_gender(speaker));
    const std::string voice = was_automatic(given) ? "" : member_or(given, "role", "");
    return voice.empty() && clones_voices(project) ? std::string(CLONE_VOICE) : voice;
}

std::string voice_of_speaker(const Json& project, std::string_view speaker)
{
    const std::string chosen = chosen_voice(project, speaker);
    if (!chosen.empty() || gender_of_label(speaker) != Gender::Unknown)
        return chosen;
    return member_or(given_to(project, speaker), "role", "");
}
