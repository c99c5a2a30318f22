#include "subtitles/burn.h"

#include <algorithm>
#include <cmath>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "media/probe.h"
#include "settings/config.h"
#include "subtitles/fonts.h"

using std::chrono::seconds;

namespace {

constexpr const char* LOG = "lumastra_lib::services::fonts";
constexpr seconds LEAST_TIME_LIMIT{3600};

// ffmpeg runs with this folder as its font configuration.
Result<> provide_font_configuration()
{
    fs::path file = app_data_dir() / "fontconfig" / "fonts.conf";
    if (read_file(file).value_or("") == FONT_CONFIGURATION)
        return {};
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    return write_file_atomic(file, FONT_CONFIGURATION);
}

// ffmpeg takes a filter's text apart twice: into filters, then into a filter's options.
std::string ass_filter(const fs::path& subtitles)
{
    std::string option = subtitles.string();
    for (auto [from, to] : {std::pair{"\\", "\\\\"}, {"'", "\\'"}, {":", "\\:"}})
        option = replace_all(std::move(option), from, to);
    // The encoder takes only even widths and heights.
    return "ass=filename='" + replace_all(std::move(option), "'", "'\\''") +
           "',pad=ceil(iw/2)*2:ceil(ih/2)*2";
}

std::vector<std::string> sound_arguments(const fs::path& video, std::stop_token stop)
{
    if (fits_into_mp4(video, StreamKind::Sound, stop))
        return {"-c:a", "copy"};
    return {"-c:a", "aac", "-b:a", "192k"};
}

}

Result<> burn_subtitles_task(const fs::path& video, const fs::path& subtitles, const fs::path& output,
                             const MediaProgress& progress, std::stop_token stop)
{
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!path_exists(video))
        return coded_failure("ERR_FILE_NOT_FOUND", "Input video not found: {}", video.string());
    if (!path_exists(subtitles))
        return coded_failure("ERR_FILE_NOT_FOUND", "Subtitle file not found: {}", subtitles.string());
    const MediaInfo film = probe_media(video).value_or(MediaInfo());
    TRY(demux_preflight(video, film, stop));

    if (Result<> provided = provide_font_configuration(); !provided)
        log_warn(LOG, "[Fonts] The system's own font configuration is used: {}", provided.error());

    std::error_code ignored; // old projects have no folder for videos
    fs::create_directories(output.parent_path(), ignored);
    StagingGuard staged(temp_sibling_mp4_path(output));
    std::vector<std::string> arguments = {"-y", "-i", ffmpeg_file(video), "-vf", ass_filter(subtitles)};
    for (const auto& more : {sound_arguments(video, stop), x264_encode_args(),
                             std::vector<std::string>{"-movflags", "+faststart", ffmpeg_file(staged.path())}})
        arguments.insert(arguments.end(), more.begin(), more.end());

    // Long films may take their time, a stuck encoder may not.
    const double duration = film.duration.value_or(0);
    seconds limit = std::max(LEAST_TIME_LIMIT, seconds(std::llround(duration * 10)));
    progress(0, "Burning subtitles");
    Result<> burned = run_ffmpeg_with_progress(arguments, duration, progress, limit, stop);
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    TRY(std::move(burned));
    TRY(rename_into_place(staged.path(), output));
    progress(100, "Subtitles burned");
    return {};
}
