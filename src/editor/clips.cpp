#include "editor/clips.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "editor/clip_line.h"
#include "editor/log.h"
#include "media/ffmpeg.h"
#include "media/wav.h"
#include "projects/project_facts.h"
#include "speakers/cue_speakers.h"
#include "voices/professional.h"

using std::chrono::milliseconds;

namespace {

constexpr const char* MISSING = "ERR_FILE_NOT_FOUND";

LineClip clip_at(const fs::path& file)
{
    return {file, path_exists(file)};
}

// Where something can be heard.
struct Stretch {
    fs::path sound;
    milliseconds start, end;
};

Result<> cut(const Stretch& stretch, const fs::path& clip, std::stop_token stop)
{
    auto seconds = [](milliseconds time) {
        return fmt::format("{}.{:03}", time.count() / 1000, time.count() % 1000);
    };
    TRY(run_ffmpeg({"-y", "-ss", seconds(stretch.start), "-to", seconds(stretch.end), "-i",
                    ffmpeg_file(stretch.sound), "-ac", "1", "-c:a", "pcm_s16le", ffmpeg_file(clip)},
                   std::chrono::seconds(30), std::move(stop)));
    // Behind the end of the sound, ffmpeg makes a file without any.
    if (WavReader wav = TRY(WavReader::open(clip)); wav.frames_present() == 0)
        return failure("There is no sound at this time");
    return {};
}

Result<> make_clip(const std::string& id, Track track, const ClipLine& line, const Stretch& stretch,
                   std::stop_token stop)
{
    const StagingGuard staged(staging_path_beside(stretch.sound, "wav"));
    TRY(cut(stretch, staged.path(), std::move(stop)));
    TRY(store_clip(id, track, line, staged.path()));
    return {};
}

Result<fs::path> find_film_sound(const fs::path& project_folder)
{
    if (fs::path sound = film_voices(project_folder); path_exists(sound))
        return sound;
    return coded_failure(MISSING, "Original audio not found (vocals.wav / original.wav)");
}

// ---- In the dub ----

fs::path subtitles_of_dub(const fs::path& project_folder, std::string_view name)
{
    return resolve_with_legacy_path(project_folder, srt_dir, name);
}

// The place that the line had when the dub was made.
Result<int> find_spoken_line(const fs::path& project_folder, const ClipLine& line)
{
    const fs::path snapshot = subtitles_of_dub(project_folder, "target.srt.tts_snapshot");
    if (!path_exists(snapshot))
        return failure("there is no dub yet");
    const std::vector<SrtCue> spoken = TRY(read_srt_file(snapshot));
    auto found = std::ranges::find_if(spoken, [&](const SrtCue& cue) {
        return cue.start == line.cue.start && cue.end == line.cue.end &&
               trim(cue.text) == trim(line.cue.text);
    });
    if (found == spoken.end())
        return failure("its text or time is new");
    const std::vector<std::string> speakers =
        TRY(find_cue_speakers(project_folder, spoken, EditState::Committed));
    const auto place = static_cast<std::size_t>(found - spoken.begin());
    if (speakers[place] != line.speaker)
        return failure("another speaker says it now");
    if (cue_emotions(project_folder, spoken, EditState::Committed)[place] != line.emotion)
        return failure("its emotion is new");
    return found->index;
}

Result<Stretch> find_in_dub(const EditedProject& project, const ClipLine& line)
{
    if (!has_same_voice(*project.record, line.record, line.speaker))
        return failure("its voice is new");
    const fs::path& project_folder = project.folder;
    const int place = TRY(find_spoken_line(project_folder, line));
    const fs::path track = resolve_with_legacy_path(project_folder, voice_dir, "target.wav");
    if (!path_exists(track))
        return coded_failure(MISSING, "target.wav does not exist");
    fs::path heard = subtitles_of_dub(project_folder, "target_adjusted.srt.tts_snapshot");
    if (!path_exists(heard))
        heard = subtitles_of_dub(project_folder, "target_adjusted.srt");
    if (!path_exists(heard)) // an old dub with several speakers: each line is heard at its own time
        return Stretch{track, line.cue.start, line.cue.end};
    const std::vector<SrtCue> cues = TRY(read_srt_file(heard));
    auto cue = std::ranges::find(cues, place, &SrtCue::number); // lines without speech are left out there
    if (cue == cues.end())
        return failure("nobody could speak it");
    return Stretch{track, cue->start, cue->end};
}

}

Result<LineClip> get_original_clip(const std::string& id, std::int32_t index, std::stop_token stop)
{
    EditedProject project = TRY(open_edited_project(id));
    const fs::path clip = clip_of(project.folder, Track::Source, index);
    if (path_exists(clip))
        return clip_at(clip);
    Result<> made = [&]() -> Result<> {
        fs::path sound = TRY(find_film_sound(project.folder));
        ClipLine line = TRY(find_clip_line(project, Track::Source, index));
        project.lock.unlock();
        return make_clip(id, Track::Source, line, {sound, line.cue.start, line.cue.end}, stop);
    }();
    if (made)
        return clip_at(clip);
    log_warn(EDITOR_LOG, "[Editor] get_original_clip_audio: {} slice failed: {}", clip.filename().string(),
             made.error());
    return LineClip{clip, false, made.error()};
}

Result<LineClip> get_dubbed_clip(const std::string& id, std::int32_t index, std::stop_token stop)
{
    EditedProject project = TRY(open_edited_project(id));
    const fs::path clip = clip_of(project.folder, Track::Target, index);
    if (path_exists(clip))
        return clip_at(clip);
    Result<> made = [&]() -> Result<> {
        ClipLine line = TRY(find_clip_line(project, Track::Target, index));
        Stretch stretch = TRY(find_in_dub(project, line));
        project.lock.unlock();
        return make_clip(id, Track::Target, line, stretch, stop);
    }();
    if (!made)
        log_info(EDITOR_LOG, "[Editor] get_clip_audio: segment {} has to be spoken anew: {}", index,
                 made.error());
    return clip_at(clip);
}
