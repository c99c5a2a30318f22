#include "speakers/cue_speakers.h"

#include "speakers/line_speakers.h"

Result<std::vector<std::string>> find_cue_speakers(const fs::path& project_folder,
                                                   std::span<const SrtCue> target, EditState state)
{
    std::vector<std::string> speakers(target.size());
    const auto analysis =
        TRY(load_speaker_analysis_from(file_in_state(speaker_analysis_path(project_folder), state)));
    if (!analysis)
        return speakers;
    const std::vector<CueOrigin> lines = find_cue_lines(project_folder, target, state);
    // Words that the user put where the film has no line belong to whoever speaks there.
    const std::vector<std::string> by_time = assign_temporal_speakers(target, analysis->turns);
    for (std::size_t i = 0; i < lines.size(); ++i)
        speakers[i] =
            lines[i].line > 0 ? lines[i].speaker.value_or(analysis->speaker_of(lines[i].line)) : by_time[i];
    return speakers;
}

std::vector<bool> find_corrected_cues(std::span<const SrtCue> cues, std::span<const std::string> speakers,
                                      const SpeakerAnalysis& analysis)
{
    // Older projects keep only the turns.
    const bool has_lines = !analysis.recognized_lines.empty();
    const std::vector<std::string> heard =
        assign_temporal_speakers(cues, has_lines ? analysis.recognized_lines : analysis.turns);
    std::vector<bool> corrected;
    for (std::size_t i = 0; i < cues.size(); ++i)
        corrected.push_back(speakers[i] != heard[i]);
    return corrected;
}
