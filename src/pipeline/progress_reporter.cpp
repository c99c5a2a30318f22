#include "pipeline/progress_reporter.h"

#include "projects/project.h"

void ProgressReporter::show_overall(int percent)
{
    m_surroundings.send(step_progress(m_project_id, OVERALL_PROGRESS, percent));
    // A record that cannot be written must not stop the work that reports.
    if (m_stored.exchange(percent) != percent)
        (void)change_project(m_project_id, [&](Json& record) { record["progress_pct"] = percent; });
    m_surroundings.taskbar(percent);
}

void ProgressReporter::show_step(std::string_view step, int percent)
{
    show_overall(m_plan.overall_percent(step, percent));
    if (m_shows_steps)
        show_step_bar(step, percent);
}

void ProgressReporter::show_step_bar(std::string_view step, int percent)
{
    m_surroundings.send(step_progress(m_project_id, step, percent));
}
