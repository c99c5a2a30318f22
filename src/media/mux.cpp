/*
 * Joins a film's pictures with new speech, laid over a background track if there is one, by
 * building a single ffmpeg command and running it. The inputs are checked before the output's
 * folder is made, and the order in which they join the command gives them the numbers that the
 * filter and the maps use. ffmpeg writes to a staged file, which takes the output's name only
 * after success. The debug record comes last because it measures the finished output.
 */
#include "media/mux.h"

#include <cmath>

#include <unicode/locid.h>

#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "media/film_format.h"
#include "media/probe.h"
#include "media/wav.h"

using std::chrono::seconds;

namespace {

constexpr const char* LOG = "lumastra_lib::ffmpeg::mux";
constexpr seconds LEAST_TIME_LIMIT{1800};

// Where the film ends. The background is as long as the film's own sound was.
double mix_end(const FinalMix& mix, const MediaInfo& film)
{
    // A background of 12 s ends the mix at 12.05. Only if its length cannot be read does the
    // film's own decide.
    if (auto length = wav_duration_secs(*mix.background_audio))
        return *length + 0.05;
    return film.duration.value_or(0) + 1.0;
}

// Mixing keeps the first track's format, so both get that of a film; and two loud tracks together stay below
// full scale.
std::string mix_filter(double end)
{
    constexpr const char* FORMAT = "aformat=sample_rates=44100:channel_layouts=stereo";
    // Input 1 is the speech, 2 the background. The speech is padded with silence up to `end` but
    // not cut there, and "duration=first" makes the mix as long as it: with `end` 60, speech of 50
    // s gives 60 s, speech of 63 s gives 63. "normalize=0" keeps amix from lowering both tracks,
    // hence the limiter behind it.
    return fmt::format("[1:a]{0},apad=whole_dur={1:.3f}[target];[2:a]{0},atrim=0:{1:.3f}[bg];"
                       "[target][bg]amix=inputs=2:duration=first:dropout_transition=0:normalize=0,"
                       "alimiter=level=0:limit=0.95:latency=1[aout]",
                       FORMAT, end);
}

JsonRecord in_hundredths(std::optional<double> value)
{
    // 12.3456 becomes 12.35. An unknown length is written as null, so that it does not look like
    // 0.
    return value ? JsonRecord(std::round(*value * 100) / 100) : JsonRecord(nullptr);
}

void write_merge_debug(const FinalMix& mix, const MediaInfo& film, std::optional<double> end,
                       const std::string& filter)
{
    const auto& background = mix.background_audio;
    auto text = [](const fs::path& path) { return replace_invalid_utf8(path.string()); };
    JsonRecord record{
        {"background_audio", background ? JsonRecord(text(*background)) : JsonRecord(nullptr)},
        {"background_duration", background ? in_hundredths(wav_duration_secs(*background)) : nullptr},
        {"created_at", local_rfc3339_text()},
        {"filter_complex", background ? JsonRecord(filter) : JsonRecord(nullptr)},
        {"mix_end", in_hundredths(end)},
        {"output_duration", in_hundredths(probe_media(mix.output_video).value_or(MediaInfo{}).duration)},
        {"output_video", text(mix.output_video)},
        {"source_duration", in_hundredths(film.duration)},
        {"source_video", text(mix.source_video)},
        {"target_audio", text(mix.target_audio)},
        {"target_duration", in_hundredths(wav_duration_secs(mix.target_audio))},
    };
    fs::path file = mix.output_video.parent_path() / "merge_debug.json";
    // The film is in place by now, so a failure here is only logged.
    if (auto written = write_file_atomic(file, pretty_json_text(record)); !written)
        log_warn(LOG, "[Mux] Failed to write merge debug manifest: {}", written.error());
    else
        log_info(LOG, "[Mux] Wrote merge debug manifest: {}", file);
}

}

Result<> mux_final_video(const FinalMix& mix, const MediaProgress& progress, std::stop_token stop)
{
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!path_exists(mix.source_video))
        return coded_failure("ERR_FILE_NOT_FOUND", "Source video not found: {}", mix.source_video.string());
    if (!path_exists(mix.target_audio))
        return coded_failure("ERR_FILE_NOT_FOUND", "Target audio not found: {}", mix.target_audio.string());
    if (mix.background_audio && !path_exists(*mix.background_audio))
        return coded_failure("ERR_FILE_NOT_FOUND", "Background audio not found: {}",
                             mix.background_audio->string());
    const MediaInfo film = TRY(probe_media(mix.source_video));
    TRY(demux_preflight(mix.source_video, film, stop));
    if (Result<> made = make_folder(mix.output_video.parent_path()); !made)
        return failure("Failed to create output directory: {}", made.error());

    progress(0, "Starting mux");
    const double duration = film.duration.value_or(0);
    // The film is input 0, the speech 1; the background has to follow as 2.
    std::vector<std::string> arguments = {"-y", "-i", ffmpeg_file(mix.source_video), "-i",
                                          ffmpeg_file(mix.target_audio)};
    auto add = [&](const std::vector<std::string>& more) {
        arguments.insert(arguments.end(), more.begin(), more.end());
    };
    std::optional<double> end;
    std::string filter;
    if (mix.background_audio) {
        end = mix_end(mix, film);
        filter = mix_filter(*end);
        add({"-i", ffmpeg_file(*mix.background_audio), "-filter_complex", filter, "-map", "0:V:0", "-map",
             "[aout]"});
    } else {
        add({"-map", "0:V:0", "-map", "1:a:0"});
    }
    const VideoStream pictures = film.video.value_or(VideoStream());
    // The MP4 has to hold the stream in either case. Whether players know it does not matter if
    // the pictures are encoded once more afterwards.
    if ((mix.is_drawn_on_next || is_played_everywhere(pictures)) &&
        fits_into_mp4(mix.source_video, "0:V:0", stop)) {
        add({"-c:v", "copy"});
        if (pictures.codec == "hevc")
            add({"-tag:v", "hvc1"}); // Apple's players refuse the usual "hev1"
    } else {
        add(picture_arguments(pictures));
    }
    // ICU turns "pt-BR" into "por", the three letters that MP4 uses. For a language it does not
    // know it gives nothing, and the track stays unmarked.
    if (const std::string language = icu::Locale(mix.language.c_str()).getISO3Language(); !language.empty())
        add({"-metadata:s:a:0", "language=" + language});
    StagingGuard staged(temp_sibling_mp4_path(mix.output_video));
    add({"-c:a", "aac", "-b:a", "192k", "-movflags", "+faststart", ffmpeg_file(staged.path())});
    // This has to follow the output's name: what it adds is a second output, which reads the
    // film's old sound and throws it away.
    read_beside(arguments, film, "0:a:0");

    // Ten times the film's length, but at least half an hour: 2 minutes get 1800 s, an hour gets
    // 36000. A film of unknown length counts as 0 and gets the least.
    seconds limit = std::max(LEAST_TIME_LIMIT, seconds(std::llround(duration * 10)));
    Result<> mixed = run_ffmpeg_with_progress(arguments, duration, progress, limit, stop);
    // Asked before the result is looked at, so that a run ended by the user counts as cancelled
    // and not as a failure of ffmpeg.
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    TRY(std::move(mixed));
    TRY(rename_film_into_place(staged.path(), mix.output_video));
    write_merge_debug(mix, film, end, filter);
    progress(100, "Mux complete");
    return {};
}
