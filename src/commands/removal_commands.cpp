#include "base/error_text.h"
#include "commands/tables.h"
#include "removal/removal_tools.h"
#include "removal/watermarks.h"
#include "shell/window_shell.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Regions = std::vector<DetectedRegion>;

constexpr float TEXT_THRESHOLD = 0.2f, MATCH_THRESHOLD = 0.7f;

Result<float> threshold_or(std::optional<float> given, float usual)
{
    const float threshold = given.value_or(usual);
    if (!(threshold >= 0 && threshold <= 1))
        return coded_failure("ERR_INVALID_PARAM", "Threshold must be between 0.0 and 1.0");
    return threshold;
}

// The page may show the file that it is answered.
Result<std::string> show(const CallContext& call, Result<std::string> file)
{
    if (file)
        call.shell.allow_file(*file);
    return file;
}

Result<std::string> remove_from_image(const CallContext& call, const std::string& image,
                                      std::optional<float> threshold,
                                      const std::optional<std::string>& project)
{
    const float checked = TRY(threshold_or(threshold, TEXT_THRESHOLD));
    return show(call, subtitle_remove_image({image, project, call.stop}, checked));
}

Result<std::string> remove_from_video(const CallContext& call, const std::string& video,
                                      std::optional<float> threshold, std::optional<std::uint32_t> interval,
                                      const std::optional<std::string>& project)
{
    SubtitleSearch search{.threshold = TRY(threshold_or(threshold, TEXT_THRESHOLD))};
    search.interval = interval.value_or(search.interval);
    return show(call, subtitle_remove_video({video, project, call.stop}, search));
}

Result<Regions> match_template(const CallContext& call, const std::string& id, const std::string& image,
                               std::optional<float> threshold)
{
    const float checked = TRY(threshold_or(threshold, MATCH_THRESHOLD));
    return watermark_match_template(id, image, checked, call.stop);
}

Result<std::map<std::string, Regions>> batch_match(const CallContext& call, const std::string& id,
                                                   const std::vector<std::string>& images,
                                                   std::optional<float> threshold)
{
    const float checked = TRY(threshold_or(threshold, MATCH_THRESHOLD));
    return watermark_batch_match(id, images, checked, call.stop);
}

Result<std::vector<AutoMatchResult>> auto_match(const CallContext& call, const std::string& image,
                                                std::optional<float> threshold)
{
    const float checked = TRY(threshold_or(threshold, MATCH_THRESHOLD));
    return watermark_auto_match(image, checked, call.stop);
}

}

static void to_json(JsonRecord& json, const DetectedRegion& region)
{
    json = {{"x1", region.x1},
            {"y1", region.y1},
            {"x2", region.x2},
            {"y2", region.y2},
            {"confidence", region.confidence}};
}

static void to_json(JsonRecord& json, const AutoMatchResult& match)
{
    json = {
        {"template_id", match.template_id}, {"template_name", match.template_name}, {"region", match.region}};
}

std::vector<Command> removal_commands()
{
    return {
        command("subtitle_remove_image", Runs::Task, {"imagePath", "threshold", "projectId"},
                remove_from_image),
        command("subtitle_remove_video", Runs::Task, {"videoPath", "threshold", "skipInterval", "projectId"},
                remove_from_video),
        command("cancel_tool_operation", Runs::Task, {"key"}, cancel_tool_operation),
        command("watermark_detect", Runs::Task, {"imagePath"},
                [](const CallContext& call, const std::string& image) {
                    return watermark_detect(image, call.stop);
                }),
        command("watermark_extract_template", Runs::Task, {"imagePath", "x1", "y1", "x2", "y2"},
                [](const CallContext& call, const std::string& image, std::int32_t x1, std::int32_t y1,
                   std::int32_t x2, std::int32_t y2) {
                    return watermark_extract_template(image, {x1, y1, x2, y2}, call.stop);
                }),
        command("watermark_match_template", Runs::Task, {"templateId", "imagePath", "threshold"},
                match_template),
        command("watermark_batch_match", Runs::Task, {"templateId", "imagePaths", "threshold"}, batch_match),
        command("watermark_auto_match", Runs::Task, {"imagePath", "threshold"}, auto_match),
        command("watermark_list_templates", Runs::Task, {}, watermark_list_templates),
        command(
            "watermark_update_template", Runs::Task, {"templateId", "name", "incrementUseCount"},
            [](const std::string& id, const std::optional<std::string>& name, std::optional<bool> was_used) {
                return watermark_update_template(id, name, was_used.value_or(false));
            }),
        command("watermark_delete_template", Runs::Task, {"templateId"}, watermark_delete_template),
        command("watermark_save_mask", Runs::Task, {"projectId", "maskData"},
                [](const CallContext& call, const std::string& project, const Bytes& mask) {
                    return show(call, watermark_save_mask(project, mask));
                }),
        command("watermark_first_frame", Runs::Task, {"projectId"},
                [](const CallContext& call, const std::string& project) {
                    return show(call, watermark_first_frame(project, call.stop));
                }),
        command("watermark_remove_inpaint", Runs::Task, {"imagePath", "maskData", "projectId"},
                [](const CallContext& call, const std::string& image, const Bytes& mask,
                   const std::optional<std::string>& project) {
                    return show(call, watermark_remove_inpaint({image, project, call.stop}, mask));
                }),
        command("watermark_remove_video_inpaint", Runs::Task, {"videoPath", "maskData", "projectId"},
                [](const CallContext& call, const std::string& video, const Bytes& mask,
                   const std::optional<std::string>& project) {
                    return show(call, watermark_remove_video_inpaint({video, project, call.stop}, mask));
                }),
    };
}
