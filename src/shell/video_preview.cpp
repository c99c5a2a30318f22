#include "shell/video_preview.h"

#include "base/events.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/tasks.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* LOG = "lumastra_lib::window";
constexpr auto TIME_TO_CLOSE = 3s;

Guarded<VideoPreviewParams> video_preview_state;

// False when the old window is still there after its time.
bool close_old_window(WindowShell& shell, const std::stop_token& stop)
{
    if (!shell.has_window(PREVIEW_WINDOW))
        return true;
    log_info(LOG, "[OpenVideoPreview] Closing existing popout window");
    shell.destroy_window(PREVIEW_WINDOW);
    auto deadline = std::chrono::steady_clock::now() + TIME_TO_CLOSE;
    while (shell.has_window(PREVIEW_WINDOW)) {
        if (std::chrono::steady_clock::now() >= deadline || !wait_for(stop, 20ms))
            return false;
    }
    return true;
}

void allow_video(WindowShell& shell, const char* which, const std::optional<std::string>& path)
{
    if (!path)
        return;
    log_info(LOG, "[OpenVideoPreview] Adding {} to asset scope: {}", which, *path);
    shell.allow_file(*path);
    if (fs::path folder = fs::path(*path).parent_path(); !folder.empty())
        shell.allow_directory(folder, true);
}

void on_preview_event(const WindowEvent& event)
{
    if (event.kind != WindowEvent::Destroyed)
        return;
    log_info(LOG, "[OpenVideoPreview] Popout window destroyed, notifying main window");
    emit_event("popout-window-closed", nullptr);
}

}

void open_video_preview_window(WindowShell& shell, VideoPreviewParams params, std::stop_token stop)
{
    log_info(LOG, "[OpenVideoPreview] Called with original_path={}, target_path={}",
             params.original_path.value_or("none"), params.target_path.value_or("none"));
    bool closed = close_old_window(shell, stop);
    allow_video(shell, "original", params.original_path);
    allow_video(shell, "target", params.target_path);
    video_preview_state.set(std::move(params));
    if (!closed) {
        log_warn(LOG,
                 "[OpenVideoPreview] Existing popout not destroyed in time, reusing it with updated params");
        shell.reload_window(PREVIEW_WINDOW);
        emit_event("popout-params-updated", nullptr);
        return;
    }
    shell.create_window({.label = PREVIEW_WINDOW,
                         .page = "video-preview-window.html",
                         .title = "Video Preview",
                         .width = 900,
                         .height = 600,
                         .starts_dark = true,
                         .on_event = on_preview_event});
}

VideoPreviewParams get_video_preview_params()
{
    return video_preview_state.copy();
}
