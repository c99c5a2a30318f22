#include "pipeline/given_voices.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "pipeline/log.h"
#include "pipeline/voice_groups.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "records/custom_voice.h"
#include "settings/config.h"
#include "speakers/gender_native.h"
#include "voices/role_choice.h"
#include "voices/routing.h"
#include "voices/speaker_reference.h"
#include "voices/voice_reference.h"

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

std::string film_gender(const fs::path& project_folder, std::stop_token stop)
{
    Result<GenderEstimate> heard = detect_file_gender(film_voices(project_folder), std::move(stop));
    if (!heard)
        log_warn(PIPELINE_LOG, "[Pipeline] Gender detection failed: {}, will pick any voice", heard.error());
    return std::string(gender_text(heard ? heard->gender : Gender::Unknown));
}

std::optional<fs::path> film_recording(const fs::path& project_folder, const Json& project,
                                       std::stop_token stop)
{
    const std::optional<fs::path> recording = resolve_reference_audio(project_folder, project);
    if (!recording)
        return {};
    const fs::path cleaned = voice_dir(project_folder) / "clone_ref_vad.wav";
    const auto before = file_stamp(cleaned), heard = file_stamp(*recording);
    if (before && heard && before->modified_ns > heard->modified_ns)
        return cleaned; // made for an earlier line or dub
    return only_speech(*recording, cleaned, std::move(stop));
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
    const Json given = given_to(project, speaker);
    return chosen.empty() && was_automatic(given) ? member_or(given, "role", "") : chosen;
}

Result<> check_own_voice(std::string_view voice)
{
    const std::size_t bar = voice.find('|');
    if (bar == voice.npos)
        return {};
    const std::string name(voice.substr(bar + 1));
    if (custom_voice_audio(std::string(voice.substr(0, bar)), name))
        return {};
    return coded_failure("ERR_OWN_VOICE_MISSING",
                         "Your voice \"{}\" no longer exists. Choose another one, then retry.", name);
}

Result<> check_project_voice(const Json& project)
{
    // Across languages, speakers get voices that fit them.
    const bool is_spoken =
        !clones_voices(project) && !(has_several_speakers(project) && crosses_languages(project));
    if (!is_spoken || path_exists(member_or(project, "custom_ref_audio_path", "")))
        return {};
    return check_own_voice(member_or(project, "target_role", ""));
}

Result<std::optional<fs::path>> recording_for_all(const fs::path& project_folder, const Json& project,
                                                  std::stop_token stop)
{
    TRY(check_project_voice(project));
    if (clones_voices(project))
        return film_recording(project_folder, project, std::move(stop));
    Json settings = project;
    settings["voice_clone_mode"] = 0;
    if (member_or(settings, "target_role", "").empty()) {
        const std::string gender = crosses_languages(project) ? film_gender(project_folder, stop) : "unknown";
        if (auto role = choose_builtin_role(base_language(dub_language(project)), gender, {}, stop)) {
            log_info(PIPELINE_LOG, "[Pipeline] Auto-selected built-in role: {} (gender={})", *role, gender);
            settings["target_role"] = *role;
        }
    }
    return ensure_role_audio(project_folder, settings, shared_s3_client(), std::move(stop));
}

std::string wanted_quality(const Json& project)
{
    std::string quality = member_or(project, "tts_model", "");
    if (quality.empty())
        quality = get_config_string("tts_model");
    return quality.empty() ? "fast" : quality;
}

std::string dub_language(const Json& project)
{
    std::string language = target_language(project);
    return language.empty() ? "en" : language;
}

bool has_same_voice(const Json& one, const Json& other, const std::string& speaker)
{
    const std::string own =
        speaker.empty() ? "speaker_voice_map" : "speaker_voice_map." + std::string(without_gender(speaker));
    return std::ranges::none_of(
        std::initializer_list<std::string_view>{own, "enable_multi_speaker", "voice_clone_mode",
                                                "target_role", "custom_ref_audio_path", "tts_model",
                                                "bytedance_speaker"},
        [&](std::string_view setting) {
            return json_values_differ(json_get_dotted(one, setting), json_get_dotted(other, setting));
        });
}
