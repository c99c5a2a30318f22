#include "subtitles/burn.h"

#include <algorithm>
#include <cmath>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "media/film_format.h"
#include "media/probe.h"

using std::chrono::seconds;

namespace {

constexpr seconds LEAST_TIME_LIMIT{3600};

// ffmpeg takes a filter's text apart twice: into filters, then into a filter's options.
std::string ass_filter(const fs::path& subtitles, const VideoStream& video)
{
    std::string option = subtitles.string();
    for (auto [from, to] : {std::pair{"\\", "\\\\"}, {"'", "\\'"}, {":", "\\:"}})
        option = replace_all(std::move(option), from, to);
    std::string filter = fmt::format("ass=filename='{}'", replace_all(std::move(option), "'", "'\\''"));
    if (video.width > 0) // else letters are as wide as the pixels, which are not square on a DVD
        filter += fmt::format(":original_size={}x{}", video.shown_size().width, video.shown_size().height);
    return filter;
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

    (void)make_folder(output.parent_path()); // old projects have none for videos
    StagingGuard staged(temp_sibling_mp4_path(output));
    const VideoStream pictures = film.video.value_or(VideoStream());
    std::vector<SoundTrack> sounds = film.sounds;
    std::erase_if(sounds, [&](const SoundTrack& sound) { return sound.stream != film.sound; });
    std::vector<std::string> arguments = {"-y", "-i", ffmpeg_file(video), "-map", "0:V:0"};
    for (const auto& more :
         {picture_arguments(pictures, ass_filter(subtitles, pictures)), sound_arguments(video, sounds, stop),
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
    TRY(rename_film_into_place(staged.path(), output));
    progress(100, "Subtitles burned");
    return {};
}
