// Shows how far a run is: to the pages, in the project's record, in the taskbar. Any thread may call.
#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "pipeline/step_plan.h"
#include "pipeline/surroundings.h"

class ProgressReporter
{
public:
    ProgressReporter(std::string project_id, PipelineProgress plan, bool shows_steps,
                     const RunSurroundings& surroundings)
        : m_project_id(std::move(project_id)), m_plan(std::move(plan)), m_shows_steps(shows_steps),
          m_surroundings(surroundings)
    {}

    const PipelineProgress& plan() const { return m_plan; }

    void show_overall(int percent);
    // As part of the whole and, where the flow shows its steps, at the step too.
    void show_step(std::string_view step, int percent);
    void show_step_bar(std::string_view step, int percent);

private:
    std::string m_project_id;
    PipelineProgress m_plan;
    bool m_shows_steps;
    const RunSurroundings& m_surroundings;
    std::atomic<int> m_stored = -1; // the record's value, so that only a new one is written
};
