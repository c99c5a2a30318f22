// What a step works with, and how it tells the pages what it does.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "media/probe.h"
#include "pipeline/progress_reporter.h"
#include "pipeline/surroundings.h"

namespace fs = std::filesystem;

// What one step leaves for a later one of the same run, such as a loaded model; one thing of each type. When
// the run ends, however it ends, what nobody took is let go.
class HandOver
{
public:
    template <class Thing>
    void leave(std::shared_ptr<Thing> thing)
    {
        m_things[typeid(Thing)] = std::move(thing);
    }
    // Null when no step left one, also because that step was done in an earlier run.
    template <class Thing>
    std::shared_ptr<Thing> take()
    {
        auto found = m_things.extract(typeid(Thing));
        return found ? std::static_pointer_cast<Thing>(found.mapped()) : nullptr;
    }

private:
    std::map<std::type_index, std::shared_ptr<void>> m_things;
};

// What the user has to do without, although the step worked, as the pages' message id. Stays with the step.
struct Shortcoming {
    std::string_view message_id;
};

struct StepContext {
    std::string_view step;
    std::string project_id;
    fs::path project_dir;
    fs::path video; // the project's source
    MediaInfo film; // what the source holds; it has pictures
    Json project;   // the record as it is when the step starts
    std::stop_token stop;
    ProgressReporter& progress;
    const RunSurroundings& surroundings;
    HandOver& hand_over;

    // How far this step is, from any thread.
    void report(int percent) const { progress.show_step(step, percent); }
    // What the step is busy with, as the pages' message id and what fills its placeholders.
    void show_message(std::string_view message_id, const std::vector<std::string>& params = {}) const;
    void tell(Shortcoming shortcoming) const { hand_over.leave(std::make_shared<Shortcoming>(shortcoming)); }
};
