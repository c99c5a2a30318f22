#include "models/model_progress.h"

#include <chrono>

#include "base/events.h"
#include "base/time.h"

std::atomic<std::uint64_t> LAST_MODEL_DOWNLOAD_MS = 0;

JsonRecord to_json(const ModelProgress& progress)
{
    return {
        {"model", progress.model},
        {"label", progress.label},
        {"source", progress.source},
        {"state", progress.state},
        {"file", progress.file},
        {"fileIndex", progress.file_index},
        {"fileCount", progress.file_count},
        {"received", progress.received},
        {"total", progress.total},
        {"modelReceived", progress.model_received},
        {"modelTotal", progress.model_total},
    };
}

void report_model_progress(const ModelProgress& progress)
{
    // Where another download goes on, its next report stamps anew.
    const bool has_ended = progress.state == "done" || progress.state == "failed";
    LAST_MODEL_DOWNLOAD_MS = has_ended ? 0 : static_cast<std::uint64_t>(milliseconds_since_1970());
    emit_event("model-progress", to_json(progress));
}
