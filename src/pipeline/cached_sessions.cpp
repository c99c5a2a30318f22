#include "pipeline/cached_sessions.h"

#include "base/log.h"
#include "base/result.h"
#include "base/system.h"
#include "pipeline/log.h"
#include "removal/removal_models.h"
#include "voices/tts_platform.h"

void release_tts_sessions()
{
    mem_probe(0, "tts_release:before");
    if (Result<> released = release_speech_engines(); !released)
        log_warn(PIPELINE_LOG, "[Pipeline] TTS session release failed: {}", released.error());
    else
        mem_probe(0, "tts_release:after");
}

void release_removal_tool_sessions()
{
    mem_probe(0, "tool_release:before");
    const std::size_t released = release_cached_removal_models();
    if (released == 0)
        return;
    log_info(PIPELINE_LOG, "[Pipeline] Released cached removal-tool sessions ({})", released);
    mem_probe(0, "tool_release:after");
}
