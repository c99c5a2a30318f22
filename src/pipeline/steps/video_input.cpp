#include "pipeline/steps/video_input.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "pipeline/subtitle_position.h"
#include "projects/project.h"
#include "projects/project_facts.h"

fs::path choose_video_input(const StepContext& context)
{
    if (!read_bool_setting(context.project, "enable_subtitle_remove").value_or(false))
        return context.video;
    fs::path cleaned = video_dir(context.project_dir) / "cleaned.mp4";
    if (!is_missing(cleaned))
        return cleaned;
    log_warn(PIPELINE_LOG,
             "[Pipeline] Subtitle removal enabled but cleaned.mp4 not found, using original video");
    return context.video;
}

Result<std::string> choose_subtitle_position(const StepContext& context, const fs::path& video,
                                             const std::string& otherwise)
{
    std::string mode = member_or(context.project, "subtitle_position_mode", "auto");
    log_info(PIPELINE_LOG, "[Pipeline] Subtitle position mode: {}", mode);
    if (mode == "top" || mode == "bottom")
        return mode;
    auto found = detect_subtitle_position(video, context.stop);
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (found)
        return found;
    log_warn(PIPELINE_LOG, "[Pipeline] Subtitle position analysis failed: {}, using default ({})",
             found.error(), otherwise);
    return otherwise;
}

Result<> position_subtitles_step(const StepContext& context)
{
    std::string position = TRY(choose_subtitle_position(context, choose_video_input(context), "bottom"));
    if (auto stored = update_project_fields(context.project_id, {{"subtitle_position", position}}); !stored)
        return failure("Failed to write subtitle_position: {}", stored.error());
    log_info(PIPELINE_LOG, "[Pipeline] Subtitle position set to: {}", position);
    return {};
}
