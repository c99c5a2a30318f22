// Prints what the pages repeat of the program, as JSON, so that their tests can compare: every command that
// they can call, the steps of each flow, who knows which setting, and which languages can be spoken.
#include <map>
#include <set>

#include <fmt/format.h>

#include "batch/batch_item.h"
#include "commands/tables.h"
#include "editor/edit_copy.h"
#include "pipeline/flow.h"
#include "pipeline/given_voices.h"
#include "records/custom_voice.h"
#include "voices/routing.h"

namespace {

JsonRecord list_commands()
{
    JsonRecord list = JsonRecord::array();
    for (const Command& row : all_commands()) {
        JsonRecord arguments = JsonRecord::array();
        for (const Argument& argument : row.arguments)
            arguments.push_back(
                {{"key", argument.key}, {"type", argument.type}, {"optional", argument.optional}});
        list.push_back({{"name", row.name},
                        {"runs", row.runs == Runs::Inline ? "inline" : "task"},
                        {"arguments", arguments}});
    }
    return list;
}

JsonRecord list_steps(ProjectType type)
{
    JsonRecord list = JsonRecord::array();
    for (const FlowStep& step : flow_of(type).steps)
        list.push_back({{"key", step.key},
                        {"mark", step.ordinal},
                        {"running", is_step_running(step.running) ? JsonRecord(step.running) : nullptr},
                        {"setting", step.rules.setting},
                        {"runs_when_missing", step.rules.runs_when_missing}});
    return list;
}

JsonRecord list_settings()
{
    const auto queued = read_json_as<BatchProjectConfig>(
        {{"source_language", "en"}, {"target_language", "de"}, {"whisper_model", "fast"}});
    JsonRecord queue = JsonRecord::array(), editor = JsonRecord::array(), voice = JsonRecord::array();
    for (const auto& [setting, value] : queued->values.items())
        queue.push_back(setting);
    for (std::string_view setting : EDITED_SETTINGS) {
        editor.push_back(setting);
        if (!has_same_voice(Json::object(), {{setting, "changed"}}))
            voice.push_back(setting);
    }
    return {{"queue", queue}, {"editor", editor}, {"voice", voice}};
}

// Each quality's, those of all its engines; none for one that speaks every language.
JsonRecord list_languages()
{
    std::map<std::string_view, std::set<std::string_view>> spoken;
    for (const SpeechRoute& route : speech_routes())
        spoken[route.tier].insert(route.languages.begin(), route.languages.end());
    return {{"speech", spoken}, {"own_voices", CUSTOM_VOICE_LANGUAGES}};
}

}

int main()
{
    JsonRecord steps;
    for (ProjectType type : {ProjectType::VideoTrans, ProjectType::VideoTransQuick,
                             ProjectType::VideoSubtitle, ProjectType::VideoDub})
        steps[std::to_string(std::to_underlying(type))] = list_steps(type);
    JsonRecord tables{{"commands", list_commands()},
                      {"steps", steps},
                      {"settings", list_settings()},
                      {"languages", list_languages()}};
    fmt::print("{}\n", pretty_json_text(tables));
}
