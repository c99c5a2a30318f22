#include "voices/role_choice.h"

#include <algorithm>
#include <tuple>

#include "base/log.h"
#include "voices/system_roles.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

std::string voice_of(std::string_view language, const SystemRole& role)
{
    return fmt::format("{}-{}", language, role.id);
}

}

bool is_cloud_voice_value(std::string_view voice)
{
    return !voice.empty() && voice.find_first_of("-|") == voice.npos && !voice.starts_with("@char/") &&
           voice != CLONE_VOICE;
}

std::optional<std::string> choose_builtin_role(std::string_view language, std::string_view gender,
                                               std::span<const std::string> used, std::stop_token stop)
{
    const std::string role_language = normalize_language_code(language);
    await_system_roles(std::move(stop));
    const std::vector<SystemRole> roles = load_role_metadata(role_language);
    if (roles.empty()) {
        log_info(LOG, "[Pipeline] No role metadata for lang={} (role library not synced?)", role_language);
        return {};
    }
    auto is_used = [&](const SystemRole& role) {
        return std::ranges::find(used, voice_of(role_language, role)) != used.end();
    };
    // The smallest is the best.
    auto rank = [&](const SystemRole& role) {
        bool other_gender = gender != "unknown" && role.gender != gender;
        return std::tuple(other_gender, is_used(role), -role.quality_score, role.id);
    };
    const SystemRole& best = *std::ranges::min_element(roles, {}, rank);
    log_info(LOG, "[Pipeline] Selected built-in role {} for lang={} (asked gender={}, reused={})",
             voice_of(role_language, best), language, gender, is_used(best));
    return voice_of(role_language, best);
}

std::string gender_of_role(std::string_view voice)
{
    const std::string language = normalize_language_code(voice);
    for (const SystemRole& role : load_role_metadata(language))
        if (voice == voice_of(language, role))
            return role.gender;
    return "";
}

Json with_builtin_role(Json settings, const std::string& voice)
{
    settings["target_role"] = voice;
    settings["voice_clone_mode"] = 0;
    settings["custom_ref_audio_path"] = "";
    return settings;
}
