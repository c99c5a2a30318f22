// The window beside the editor that plays the source video and the finished one.
#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "shell/window_shell.h"

struct VideoPreviewParams {
    std::optional<std::string> original_path;
    std::optional<std::string> target_path;
    double current_time = 0; // seconds
    bool was_playing = false;
    std::string orig_title;
    std::string targ_title;
};

// An open preview gives way to a new one. For a task: it waits for the old window.
void open_video_preview_window(WindowShell& shell, VideoPreviewParams params, std::stop_token stop = {});

// What the window's page asks for when it loads: the parameters of the last opening.
VideoPreviewParams get_video_preview_params();
