#include "pipeline/cached_sessions.h"

#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "base/system.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

// An engine that keeps sessions joins with the function of its folder that drops them.
const std::vector<Result<> (*)()> SPEECH_ENGINES = {};

struct RemovalTool {
    std::string_view name;
    std::size_t (*release)(); // how many it dropped
};
const std::vector<RemovalTool> REMOVAL_TOOLS = {};

}

void release_tts_sessions()
{
    mem_probe(0, "tts_release:before");
    bool released = true;
    for (auto release : SPEECH_ENGINES)
        if (Result<> done = release(); !done) {
            log_warn(LOG, "[Pipeline] TTS session release failed: {}", done.error());
            released = false;
        }
    if (released)
        mem_probe(0, "tts_release:after");
}

void release_removal_tool_sessions()
{
    mem_probe(0, "tool_release:before");
    std::string released;
    for (const RemovalTool& tool : REMOVAL_TOOLS)
        if (std::size_t count = tool.release())
            released += fmt::format("{}{}={}", released.empty() ? "" : ", ", tool.name, count);
    if (released.empty())
        return;
    log_info(LOG, "[Pipeline] Released cached removal-tool sessions ({})", released);
    mem_probe(0, "tool_release:after");
}
