// Which steps one run takes, what each weighs in the progress, and how far a project is.
#pragma once

#include <string_view>
#include <vector>

#include "base/json.h"
#include "projects/project_type.h"

struct Flow;
struct FlowStep;

bool step_enabled(const FlowStep& step, const Json& record);

// The ordinal of the last step done; 0 for none. Subtitle projects of older versions count differently, which
// this evens out.
int completed_ordinal(const Json& record);

// The steps that one run takes, and what is done of the whole at each.
class PipelineProgress
{
public:
    PipelineProgress() = default;
    PipelineProgress(const Flow& flow, const Json& record);

    const std::vector<const FlowStep*>& steps() const { return m_steps; }
    // In percent, while the step is at `step_percent`; a step that is not part of the run counts nothing.
    int overall_percent(std::string_view step, int step_percent) const;
    int overall_percent_after(std::string_view step) const { return overall_percent(step, 100); }

private:
    std::vector<const FlowStep*> m_steps; // of the flow, which must live as long
    int m_total = 0;
};

// Puts "progress_pct" and the mark in today's count into a record that the project store reads: pages know no
// other.
void read_progress(Json& record);
