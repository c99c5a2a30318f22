#include "pipeline/cached_sessions.h"

#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "base/system.h"
#include "removal/removal_models.h"
#include "voices/tts_platform.h"

namespace {

constexpr const char* LOG = "lumastra_lib::pipeline";

struct RemovalTool {
    std::string_view name;
    std::size_t (*release)(); // how many it dropped
};
const std::vector<RemovalTool> REMOVAL_TOOLS = {{"removal", release_cached_removal_models}};

}

void release_tts_sessions()
{
    mem_probe(0, "tts_release:before");
    if (Result<> released = release_speech_engines(); !released)
        log_warn(LOG, "[Pipeline] TTS session release failed: {}", released.error());
    else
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
