#include "editor/speaker_check.h"

#include <algorithm>
#include <set>

#include "base/log.h"
#include "editor/line_files.h"
#include "pipeline/given_voices.h"
#include "pipeline/voice_groups.h"
#include "speakers/cue_speakers.h"
#include "speakers/speaker.h"
#include "voices/role_choice.h"

namespace {

constexpr double LEAST_SPEECH = 1; // seconds

// Those whom the user gave their own voice, and those who say a line and were given none.
Result<std::set<std::string>> find_cloned_speakers(const EditedProject& project, const Json& record)
{
    std::set<std::string> speakers;
    if (!member_or(record, "enable_multi_speaker", false))
        return speakers;
    if (const Json voices = record.value("speaker_voice_map", Json()); voices.is_object())
        for (const auto& [speaker, entry] : voices.items())
            if (member_or(entry, "role", "") == CLONE_VOICE && gender_of_label(speaker) == Gender::Unknown)
                speakers.insert(speaker);
    const std::vector<SrtCue> cues = read_srt_file(target_file(project)).value_or(std::vector<SrtCue>());
    for (const VoiceGroup& group : group_by_speaker(cues, TRY(find_cue_speakers(project.folder, cues)))) {
        const std::string speaker(without_gender(group.speaker));
        if (speaker != UNKNOWN_SPEAKER && voice_of_speaker(record, speaker) == CLONE_VOICE)
            speakers.insert(speaker);
    }
    return speakers;
}

}

Result<std::vector<std::string>> check_clone_references(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    std::set<std::string> silent = TRY(find_cloned_speakers(project, record_with_edits(project)));
    if (silent.empty())
        return std::vector<std::string>();
    const SpeakerAnalysis analysis = TRY(load_speaker_analysis(project.folder)).value_or(SpeakerAnalysis());
    std::erase_if(silent, [&](const std::string& speaker) {
        double speech = 0;
        for (const SpeakerTurn& turn : analysis.turns)
            if (turn.speaker == speaker)
                speech += std::max(turn.end - turn.start, 0.0);
        if (speech < LEAST_SPEECH)
            log_warn("lumastra_lib::services::speaker",
                     "[Speaker] Clone pre-check: speaker {} has {:.2f}s of speech (< min {:.1f}s), no usable "
                     "clone reference",
                     speaker, speech, LEAST_SPEECH);
        return speech >= LEAST_SPEECH;
    });
    return std::vector(silent.begin(), silent.end());
}
