// The tools: one picture or film of a project (or of no project) without its subtitles or watermark.
//
// The project's record says how it stands: "processing" while a tool works, then "completed" with the
// output's path, "failed" with the reason, or "cancelled". One that has an earlier output is "completed"
// again after a cancel. Without a project the output lies beside the source.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "removal/film_removal.h"

struct ToolRequest {
    std::filesystem::path source;
    std::optional<std::string> project_id;
    std::stop_token stop; // beside cancel_tool_operation
};

// Each gives the output's path. An earlier output stays until the new one is complete. A film tells the pages
// how far it is: {"frame", "total", "project_id"}.
Result<std::string> subtitle_remove_image(const ToolRequest& request, float threshold);
Result<std::string> subtitle_remove_video(const ToolRequest& request, const SubtitleSearch& search);
Result<std::string> watermark_remove_inpaint(const ToolRequest& request, std::span<const std::uint8_t> mask);
Result<std::string> watermark_remove_video_inpaint(const ToolRequest& request,
                                                   std::span<const std::uint8_t> mask);

// `key`: the project's id, without one the source's path. False when no tool works there. It ends a little
// later.
bool cancel_tool_operation(const std::string& key);

// What the user marked in a project, as mask.png in its folder; gives the path.
Result<std::string> watermark_save_mask(const std::string& project_id, std::span<const std::uint8_t> mask);
// A picture of a project's film in full size; gives its path.
Result<std::string> watermark_first_frame(const std::string& project_id, std::stop_token stop);

// Once, at the start of the program: what a tool was doing when the program was killed has ended.
void recover_interrupted_tools();
