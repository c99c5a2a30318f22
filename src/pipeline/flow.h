// A flow is a table of steps: all that is to be known of a step stands in its row (flows.cpp). The engine
// (run_flow.h), the plan of a run, the clean-up, a retry, and what a project is after a crash all read it.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "pipeline/step_context.h"
#include "projects/project_type.h"

// The run ends behind a step, so that the user can look at the subtitles; the next start goes on.
struct PauseRule {
    std::string_view marker, message_id;        // as the pages know them
    bool (*wanted)(const Json& project);        // asked when the step is done
    std::optional<ProjectStatus> rests_as = {}; // else the project keeps the step's own status
};

// What holds for few steps.
struct StepRules {
    std::string_view setting = {};        // the record's member that switches the step; empty: it always runs
    bool runs_when_missing = false;       // ... and what a record without that member means
    std::string_view result = {};         // without this file the step is not done
    bool result_is_enough = false;        // ... and with it it is, whatever the mark says
    bool copies_pictures = false;         // into the result, where an MP4 can hold them; else it encodes
    std::string_view wording = {};        // "_voice": of the message ids when it starts and is done
    std::string_view failed_message = {}; // in place of "pipeline.KEY.failed"
    std::string_view failed_fallback = {}; // the run goes on after a failure, with this message
    void (*afterwards)() = nullptr;        // done behind the step's work, whatever came of it
    const PauseRule* pause = nullptr;
    // Whether there is what the step needs from outside the project. Asked before the run's first step.
    Result<> (*ready)(const Json& project) = nullptr;
};

struct FlowStep {
    std::string_view key; // the name that pages and records use
    int ordinal = 0;      // the record's "complete_step" once this step is done
    int weight = 0;       // its share of the progress
    ProjectStatus running{}, done{};
    std::function<Result<>(const StepContext&)> body;
    // What it leaves in the project's folder, gone when it fails, is cancelled or runs anew. "folder/" is a
    // whole folder, one "*" stands for any text. Not the finished film: the old one stays until a new one
    // takes its place.
    std::vector<std::string_view> outputs = {};
    StepRules rules = {};
};

struct Flow {
    std::string_view tag;          // in the log
    std::string_view start_report; // to the service
    std::string_view step_report;  // ... "Step" for "Step running: audio_extract"
    // The pages hear which steps there are, and how far each is; else only how far the run is.
    bool shows_steps = true;
    std::vector<FlowStep> steps; // in the order in which they run
};

// The flow that processes projects of this type.
const Flow& flow_of(ProjectType type);

const FlowStep* find_step(const Flow& flow, std::string_view key); // null when the flow has none
