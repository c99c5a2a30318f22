#include "editor/clip_line.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "editor/log.h"
#include "editor/open_for_change.h"
#include "projects/project_facts.h"
#include "speakers/cue_speakers.h"
#include "voices/clip_timing.h"
#include "voices/professional.h"

Result<ClipLine> find_clip_line(const EditedProject& project, Track track, std::int32_t index)
{
    const fs::path file = track == Track::Source ? source_file(project.folder) : target_file(project);
    if (!path_exists(file))
        return coded_failure("ERR_FILE_NOT_FOUND", "{} not found", file.filename().string());
    std::vector<SrtCue> cues = TRY(read_srt_file(file));
    if (index < 1 || static_cast<std::size_t>(index) > cues.size())
        return coded_failure("ERR_SUBTITLE_PARSE", "Subtitle entry not found");
    const auto place = static_cast<std::size_t>(index) - 1;
    ClipLine line{.cue = cues[place]};
    if (track == Track::Target) {
        line.record = TRY(record_with_edits(project));
        line.emotion = cue_emotions(project.folder, cues)[place];
        if (auto speakers = find_cue_speakers(project.folder, cues))
            line.speaker = (*speakers)[place];
        else
            log_warn(EDITOR_LOG, "[Editor] load speaker analysis failed: {}", speakers.error());
    }
    return line;
}

fs::path clip_of(const fs::path& project_folder, Track track, std::int32_t index)
{
    return clip_path(voice_dir(project_folder) / (track == Track::Source ? "clips_original" : "clips"),
                     index);
}

Result<EditedProject> store_clip(const std::string& id, Track track, const ClipLine& line,
                                 const fs::path& clip)
{
    EditedProject project = TRY(open_for_change(id));
    Result<ClipLine> now = find_clip_line(project, track, line.cue.index);
    if (!now || *now != line)
        return coded_failure("ERR_LINE_CHANGED", "The line was changed while its sound was made");
    const fs::path place = clip_of(project.folder, track, line.cue.index);
    (void)make_folder(voice_dir(project.folder)); // old projects have none
    (void)make_folder(place.parent_path());       // what is wrong shows at once
    TRY(rename_into_place(clip, place));
    return project;
}
