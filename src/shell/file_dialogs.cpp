#include "shell/file_dialogs.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace {

constexpr const char* LOG = "lumastra_lib::dialog";

const FileFilter ANY_VIDEO{"Video Files", {"mp4", "mkv", "avi", "mov", "webm", "flv"}};
const FileFilter TOOL_VIDEO{"Video Files", {"mp4", "mov", "mkv", "webm", "avi", "m4v"}};
const FileFilter IMAGE{"Image Files", {"png", "jpg", "jpeg", "webp", "bmp"}};
const FileFilter TOOL_VIDEO_OR_IMAGE{
    "Video and Image Files",
    {"mp4", "mov", "mkv", "webm", "avi", "m4v", "png", "jpg", "jpeg", "webp", "bmp"}};
const FileFilter AUDIO{"Audio Files", {"wav", "mp3"}};

std::vector<std::string> show_and_allow(WindowShell& shell, const FileDialog& dialog)
{
    std::vector<std::string> paths = pick_paths(shell, dialog);
    for (const std::string& path : paths) {
        shell.allow_file(path);
        shell.allow_directory(fs::path(path).parent_path(), false);
    }
    return paths;
}

std::optional<std::string> first(std::vector<std::string> paths)
{
    if (paths.empty())
        return {};
    return std::move(paths.front());
}

}

std::vector<std::string> pick_paths(WindowShell& shell, const FileDialog& dialog)
{
    shell.focus_window(MAIN_WINDOW);
    std::vector<std::string> paths;
    for (const fs::path& path : shell.show_file_dialog(dialog))
        paths.push_back(replace_invalid_utf8(path.string()));
    return paths;
}

std::optional<std::string> browse_file(WindowShell& shell)
{
    log_info(LOG, "[Dialog] browse_file command invoked");
    return first(show_and_allow(shell, {.kind = FileDialog::OpenFile, .filters = {ANY_VIDEO}}));
}

std::optional<std::string> browse_video_file(WindowShell& shell)
{
    log_info(LOG, "[Dialog] browse_video_file command invoked");
    return first(show_and_allow(shell, {.kind = FileDialog::OpenFile, .filters = {TOOL_VIDEO}}));
}

std::optional<std::string> browse_image_file(WindowShell& shell)
{
    log_info(LOG, "[Dialog] browse_image_file command invoked");
    return first(show_and_allow(shell, {.kind = FileDialog::OpenFile, .filters = {IMAGE}}));
}

std::optional<std::string> browse_video_or_image_file(WindowShell& shell)
{
    log_info(LOG, "[Dialog] browse_video_or_image_file command invoked");
    return first(show_and_allow(shell, {.kind = FileDialog::OpenFile, .filters = {TOOL_VIDEO_OR_IMAGE}}));
}

std::optional<std::string> browse_audio_file(WindowShell& shell)
{
    return first(pick_paths(shell, {.kind = FileDialog::OpenFile, .filters = {AUDIO}}));
}

std::vector<std::string> browse_multiple_videos(WindowShell& shell)
{
    return show_and_allow(shell, {.kind = FileDialog::OpenFiles, .filters = {ANY_VIDEO}});
}

std::optional<std::string> browse_directory(WindowShell& shell, const std::optional<std::string>& start_path)
{
    return first(pick_paths(shell, {.kind = FileDialog::OpenFolder, .folder = start_path.value_or("")}));
}

std::optional<std::string> pick_save_file(WindowShell& shell, const std::optional<std::string>& title,
                                          const std::optional<std::string>& default_path,
                                          const std::optional<std::vector<FileFilter>>& filters)
{
    log_info(LOG, "[Dialog] pick_save_file command invoked");
    return first(pick_paths(shell, {.kind = FileDialog::SaveFile,
                                    .title = title.value_or(""),
                                    .filters = filters.value_or(std::vector<FileFilter>{}),
                                    .file_name = default_path.value_or("")}));
}
