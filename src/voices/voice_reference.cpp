#include "voices/voice_reference.h"

#include "base/files.h"
#include "base/log.h"
#include "projects/project_facts.h"
#include "records/custom_voice.h"
#include "voices/system_roles.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::voice";

std::optional<fs::path> custom_voice(const std::string& language, const std::string& name)
{
    Result<std::string> audio = custom_voice_audio(language, name);
    if (!audio) {
        log_warn(LOG, "[Voice] Custom voice {}/{} cannot be used: {}", language, name, audio.error());
        return {};
    }
    log_info(LOG, "[Voice] Resolved custom voice reference audio: {}", *audio);
    return *audio;
}

struct BuiltinRole {
    std::string language, id;
};

// "en-anna_01"; nothing for a voice of the user. All languages have the same roles: whatever the film's was
// taken for when the role was chosen, the one of its own language speaks.
std::optional<BuiltinRole> parse_builtin_role(std::string_view role, const Json& settings)
{
    std::size_t hyphen = role.find('-');
    if (role.find('|') != role.npos || hyphen == role.npos || hyphen == 0 || hyphen + 1 == role.size())
        return {};
    const std::string spoken = target_language(settings);
    return BuiltinRole{normalize_language_code(spoken.empty() ? role.substr(0, hyphen) : spoken),
                       std::string(role.substr(hyphen + 1))};
}

}

std::optional<fs::path> resolve_reference_audio(const fs::path& project_folder, const Json& settings)
{
    const fs::path vocals = resolve_with_legacy_path(project_folder, voice_dir, "vocals.wav");
    const bool has_vocals = !is_missing(vocals);
    if (member_or(settings, "voice_clone_mode", std::int64_t{has_vocals}) == 1) {
        if (has_vocals) {
            log_info(LOG, "[Voice] TTS using clone mode, reference audio: {}", vocals.string());
            return vocals;
        }
        log_warn(LOG, "[Voice] Clone mode enabled but vocals.wav not found, falling back to default voice");
        return {};
    }

    if (std::string chosen = member_or(settings, "custom_ref_audio_path", ""); !chosen.empty()) {
        if (path_exists(chosen)) {
            log_info(LOG, "[Voice] TTS using selected voice reference audio: {}", chosen);
            return chosen;
        }
        log_warn(LOG,
                 "[Voice] custom_ref_audio_path file not found (legacy project?), trying to resolve from "
                 "current samples directory: {}",
                 chosen);
    }

    const std::string role = member_or(settings, "target_role", "");
    if (role.empty())
        return {};
    if (std::size_t bar = role.find('|'); bar != role.npos)
        return custom_voice(role.substr(0, bar), role.substr(bar + 1));
    std::optional<BuiltinRole> builtin = parse_builtin_role(role, settings);
    if (!builtin) {
        log_warn(LOG, "[Voice] Malformed built-in role: {}", role);
        return {};
    }
    std::optional<fs::path> audio = find_cached_role_audio(builtin->language, builtin->id);
    if (audio)
        log_info(LOG, "[Voice] Resolved role reference audio: {}", audio->string());
    else
        log_warn(LOG, "[Voice] Role audio {}/{} not downloaded yet, falling back to model default voice",
                 builtin->language, builtin->id);
    return audio;
}

std::optional<fs::path> ensure_role_audio(const fs::path& project_folder, const Json& settings,
                                          const S3Client& client, std::stop_token stop)
{
    if (std::optional<fs::path> here = resolve_reference_audio(project_folder, settings))
        return here;
    std::optional<BuiltinRole> role = parse_builtin_role(member_or(settings, "target_role", ""), settings);
    if (!role)
        return {};
    log_info(LOG, "[Voice] Role audio not cached, downloading {}/{}", role->language, role->id);
    Result<fs::path> fetched = fetch_role_audio(role->language, role->id, client, std::move(stop));
    if (!fetched) {
        log_warn(LOG, "[SystemRoles] Failed to download {}/{}: {}", role->language, role->id,
                 fetched.error());
        return {};
    }
    return *std::move(fetched);
}
