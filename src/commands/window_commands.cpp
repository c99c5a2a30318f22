#include "commands/answers.h"
#include "commands/tables.h"
#include "shell/deep_links.h"
#include "shell/file_dialogs.h"
#include "shell/openers.h"
#include "shell/quit_gate.h"
#include "shell/video_preview.h"

namespace {

void quit_answer(const CallContext& call, bool accept)
{
    quit_gate().answer(accept);
    if (accept)
        call.shell.request_exit(0);
}

void open_preview(const CallContext& call, std::optional<std::string> original_path,
                  std::optional<std::string> target_path, double current_time, bool was_playing,
                  std::string orig_title, std::string targ_title)
{
    open_video_preview_window(call.shell,
                              {.original_path = std::move(original_path),
                               .target_path = std::move(target_path),
                               .current_time = current_time,
                               .was_playing = was_playing,
                               .orig_title = std::move(orig_title),
                               .targ_title = std::move(targ_title)},
                              call.stop);
}

JsonRecord answer_preview_params()
{
    const VideoPreviewParams params = get_video_preview_params();
    return {{"original_path", or_null(params.original_path)},
            {"target_path", or_null(params.target_path)},
            {"current_time", params.current_time},
            {"was_playing", params.was_playing},
            {"orig_title", params.orig_title},
            {"targ_title", params.targ_title}};
}

}

std::vector<Command> window_commands()
{
    return {
        command("get_theme", Runs::Inline, {},
                [](const CallContext& call) { return call.shell.system_theme(); }),
        command("quit_app", Runs::Inline, {}, [](const CallContext& call) { call.shell.request_exit(0); }),
        command("quit_answer", Runs::Inline, {"accept"}, quit_answer),
        command(
            "announce", Runs::Inline, {"text"},
            [](const CallContext& call, const std::string& text) { call.shell.announce(call.window, text); }),
        command("refresh_menu_labels", Runs::Inline, {}, [] {}), // for systems with a menu bar
        command("is_mas_build", Runs::Inline, {}, [] { return false; }),
        command("open_url", Runs::Inline, {"url"}, with_shell(open_url)),
        command("open_directory", Runs::Inline, {"path"}, with_shell(open_directory)),

        command("open_video_preview_window", Runs::Task,
                {"originalPath", "targetPath", "currentTime", "wasPlaying", "origTitle", "targTitle"},
                open_preview),
        command("close_video_preview_window", Runs::Inline, {},
                [](const CallContext& call) { call.shell.close_window(PREVIEW_WINDOW); }),
        command("get_video_preview_params", Runs::Inline, {}, answer_preview_params),

        command("browse_file", Runs::Task, {}, with_shell(browse_file)),
        command("browse_video_file", Runs::Task, {}, with_shell(browse_video_file)),
        command("browse_image_file", Runs::Task, {}, with_shell(browse_image_file)),
        command("browse_video_or_image_file", Runs::Task, {}, with_shell(browse_video_or_image_file)),
        command("browse_audio_file", Runs::Task, {}, with_shell(browse_audio_file)),
        command("browse_multiple_videos", Runs::Task, {}, with_shell(browse_multiple_videos)),
        command("browse_directory", Runs::Task, {"startPath"}, with_shell(browse_directory)),
        command("pick_save_file", Runs::Task, {"title", "defaultPath", "filters"},
                with_shell(pick_save_file)),
    };
}
