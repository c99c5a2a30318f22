#include <algorithm>

#include "base/encoding.h"
#include "commands/answers.h"
#include "commands/tables.h"
#include "records/custom_instruction.h"
#include "records/custom_voice.h"
#include "records/glossary.h"
#include "records/glossary_csv.h"
#include "shell/window_shell.h"
#include "voices/cloud_voices.h"
#include "voices/system_roles.h"

namespace {

// What the pages hear of a voice that was changed.
template <class... Parameters>
auto answers_voice(Result<CustomVoice> (*function)(Parameters...))
{
    return [function](std::remove_cvref_t<Parameters>... values) -> Result<JsonRecord> {
        CustomVoice voice = TRY(function(values...));
        return JsonRecord{{"success", true},
                          {"language", voice.language},
                          {"name", voice.name},
                          {"enabled", voice.enabled}};
    };
}

// The page may play it, wherever the settings have put the voices.
JsonRecord answer_recording(const CallContext& call, const std::filesystem::path& file)
{
    call.shell.allow_file(file);
    return {{"local_path", file.string()}};
}

constexpr std::pair<std::string_view, const char*> SYNC_MESSAGES[] = {
    {"done", "Role data sync completed"},
    {"syncing", "Syncing role data..."},
    {"failed", "Role data sync failed"},
};

JsonRecord answer_sync_status()
{
    std::string status = get_sample_sync_status();
    auto known = std::ranges::find(SYNC_MESSAGES, status, &std::pair<std::string_view, const char*>::first);
    return {{"status", status},
            {"message", known == std::end(SYNC_MESSAGES) ? "Waiting for sync..." : known->second}};
}

JsonRecord answer_system_roles(const CallContext& call)
{
    await_system_roles(call.stop);
    const RoleLibrary library = get_system_roles();
    JsonRecord categories = JsonRecord::array();
    for (const RoleLibrary::Category& category : library.categories)
        categories.push_back({{"id", category.id}, {"names", category.names}});
    JsonRecord roles = JsonRecord::object();
    for (const auto& [language, spoken] : library.roles)
        for (const SystemRole& role : spoken)
            roles[language].push_back({{"id", role.id},
                                       {"name", role.name},
                                       {"category", role.category},
                                       {"category_id", role.category_id},
                                       {"gender", role.gender},
                                       {"file", role.file},
                                       {"duration", role.duration},
                                       {"quality_score", role.quality_score},
                                       {"text", role.text}});
    return {{"role_langs", ROLE_AUDIO_LANGUAGES},
            {"lang_labels", member_or(library.manifest, "lang_labels", Json::object())},
            {"aliases", member_or(library.manifest, "aliases", Json::object())},
            {"count", member_or(library.manifest, "count", Json(0))},
            {"categories", categories},
            {"roles", roles}};
}

Result<JsonRecord> answer_cloud_sample(const std::string& token, const std::string& speaker,
                                       std::optional<std::string> language)
{
    std::string sample = TRY(bytedance_preview(token, speaker, std::move(language)));
    return JsonRecord{{"success", true}, {"audio", base64_encode(sample)}, {"content_type", "audio/mpeg"}};
}

}

std::vector<Command> record_commands()
{
    return {
        // The page stores all terms at each pause in the typing: the last save must come last.
        command("list_glossaries", Runs::InOrder, {"sourceLang", "targetLang"}, list_glossaries),
        command("create_glossary", Runs::InOrder, {"data"}, create_glossary),
        command("update_glossary", Runs::InOrder, {"glossaryId", "data"}, update_glossary),
        command("delete_glossary", Runs::InOrder, {"glossaryId"}, succeeds(delete_glossary)),
        command("get_project_glossaries", Runs::Task, {"projectId"}, collect_project_glossaries),
        command("import_glossary_csv", Runs::Task, {"filePath", "name", "sourceLang", "targetLang"},
                import_glossary_csv),
        command("read_glossary_csv", Runs::Task, {"text"},
                [](const std::string& text) { return parse_glossary_csv(text); }),
        command("export_glossary_csv", Runs::InOrder, {"glossaryId", "outputPath"},
                succeeds(export_glossary_csv)),

        command("list_custom_instructions", Runs::Inline, {"sourceLang", "targetLang"},
                list_custom_instructions),
        command("create_custom_instruction", Runs::Inline, {"data"}, create_custom_instruction),
        command("update_custom_instruction", Runs::Inline, {"presetId", "data"}, update_custom_instruction),
        command("delete_custom_instruction", Runs::Inline, {"presetId"}, succeeds(delete_custom_instruction)),

        command("get_custom_voices", Runs::Inline, {},
                [] {
                    return JsonRecord{{"custom_voices", read_custom_voices()}};
                }),
        command("create_custom_voice", Runs::Task, {"name", "language", "sourceFile", "enabled"},
                answers_voice(create_custom_voice)),
        command("toggle_custom_voice", Runs::Inline, {"language", "name"},
                answers_voice(toggle_custom_voice)),
        command("delete_custom_voice", Runs::Inline, {"language", "name"}, delete_custom_voice),
        command("get_custom_voice_audio", Runs::Inline, {"language", "name"},
                [](const CallContext& call, const std::string& language,
                   const std::string& name) -> Result<JsonRecord> {
                    return answer_recording(call, TRY(custom_voice_audio(language, name)));
                }),
        command("get_sample_sync_status", Runs::Inline, {}, answer_sync_status),
        command("get_system_roles", Runs::Task, {}, answer_system_roles),
        command("download_system_role_audio", Runs::Task, {"lang", "id"},
                [](const CallContext& call, const std::string& language,
                   const std::string& id) -> Result<JsonRecord> {
                    return answer_recording(call, TRY(fetch_role_audio(language, id)));
                }),
        command("bytedance_voices", Runs::Task, {"authToken"}, bytedance_voices),
        command("bytedance_preview", Runs::Task, {"authToken", "speaker", "language"}, answer_cloud_sample),
    };
}
