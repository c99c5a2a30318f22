#include "pipeline/step_plan.h"

#include <algorithm>
#include <optional>

#include "pipeline/flow.h"
#include "projects/project_facts.h"

namespace {

// Subtitle projects of older versions stored codes of several kinds. A row holds up to the next one's code.
constexpr std::pair<int, std::string_view> LAST_STEP_OF_OLD_MARK[] = {
    {4, "audio_extract"},        {8, "subtitle_recognition"},  {9, "speaker_diarize"},
    {10, "subtitle_correction"}, {17, "subtitle_burn"},        {19, "subtitle_correction"},
    {22, "subtitle_burn"},       {23, "subtitle_recognition"}, {24, "subtitle_correction"},
    {25, "subtitle_burn"},       {26, "speaker_diarize"},      {27, "audio_extract"},
    {28, "subtitle_remove"},     {29, "subtitle_burn"},
};

}

bool step_enabled(const FlowStep& step, const Json& record)
{
    return step.rules.setting.empty() ||
           read_bool_setting(record, step.rules.setting).value_or(step.rules.runs_when_missing);
}

int completed_ordinal(const Json& record)
{
    const int stored = member_or(record, "complete_step", 0);
    const Flow& flow = flow_of(ProjectType::VideoSubtitle);
    if (project_type_of(record) != ProjectType::VideoSubtitle ||
        std::ranges::count(flow.steps, stored, &FlowStep::ordinal) > 0)
        return stored;
    auto next =
        std::ranges::upper_bound(LAST_STEP_OF_OLD_MARK, stored, {}, &std::pair<int, std::string_view>::first);
    return next == std::begin(LAST_STEP_OF_OLD_MARK) ? 0 : find_step(flow, std::prev(next)->second)->ordinal;
}

PipelineProgress::PipelineProgress(const Flow& flow, const Json& record)
{
    for (const FlowStep& step : flow.steps)
        if (step_enabled(step, record)) {
            m_steps.push_back(&step);
            m_total += step.weight;
        }
}

int PipelineProgress::overall_percent(std::string_view step, int step_percent) const
{
    int before = 0;
    for (const FlowStep* each : m_steps) {
        if (each->key == step)
            return (before + each->weight * std::clamp(step_percent, 0, 100) / 100) * 100 / m_total;
        before += each->weight;
    }
    return 0;
}

namespace {

// What a record's status and finished steps say; nothing while a step runs, whose own reports then count.
std::optional<int> compute_progress_pct(const Json& record)
{
    auto status = read_json_as<int>(record.value("status", Json()));
    if (!status)
        return {};
    auto code = ProjectStatus{*status};
    if (is_step_running(code))
        return {};
    if (code == ProjectStatus::Completed || code == ProjectStatus::Exported)
        return 100;
    ProjectType type = project_type_of(record);
    if (is_tool_project(type))
        return code == ProjectStatus::Processing ? 50 : code == ProjectStatus::VideoInfoParsed ? 25 : 0;
    PipelineProgress progress(flow_of(type), record);
    int percent = 0;
    for (const FlowStep* step : progress.steps())
        if (step->ordinal <= completed_ordinal(record))
            percent = progress.overall_percent_after(step->key);
    return percent;
}

}

void read_progress(Json& record)
{
    if (project_type_of(record) == ProjectType::VideoSubtitle)
        record["complete_step"] = completed_ordinal(record);
    if (std::optional<int> percent = compute_progress_pct(record))
        record["progress_pct"] = *percent;
}
