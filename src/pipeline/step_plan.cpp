#include "pipeline/step_plan.h"

#include <algorithm>

#include "pipeline/flow.h"
#include "projects/project_facts.h"

namespace {

// How many of today's steps a subtitle project has done. Only 11 to 16 are written now; the other numbers are
// those of older versions.
int completed_subtitle_steps(int stored)
{
    constexpr int STEPS[] = {0, 0, 0, 0, 1, 1, 1, 1, 3, 4, 5, // 0 to 10
                             1, 2, 3, 4, 5, 6,                // 11 to 16
                             6, 6, 5, 5, 5, 6, 3, 5, 6, 4, 1, 2};
    if (stored < 0)
        return 0;
    return stored < static_cast<int>(std::size(STEPS)) ? STEPS[stored] : 6;
}

}

bool step_enabled(const FlowStep& step, const Json& record)
{
    return step.rules.setting.empty() ||
           read_bool_setting(record, step.rules.setting).value_or(step.rules.runs_when_missing);
}

int completed_ordinal(const Json& record)
{
    int stored = member_or(record, "complete_step", 0);
    if (project_type_of(record) != ProjectType::VideoSubtitle)
        return stored;
    int steps = completed_subtitle_steps(stored);
    return steps == 0 ? 0 : flow_of(ProjectType::VideoSubtitle).steps[steps - 1].ordinal;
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
