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
std::set<std::string> find_cloned_speakers(const Json& record, std::span<const VoiceGroup> groups)
{
    std::set<std::string> speakers;
    if (!member_or(record, "enable_multi_speaker", false))
        return speakers;
    if (const Json voices = record.value("speaker_voice_map", Json()); voices.is_object())
        for (const auto& [speaker, entry] : voices.items())
            if (member_or(entry, "role", "") == CLONE_VOICE && gender_of_label(speaker) == Gender::Unknown)
                speakers.insert(speaker);
    for (const VoiceGroup& group : groups) {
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
    const std::vector<SrtCue> cues = TRY(read_srt_file_if_any(target_file(project)));
    const std::vector<VoiceGroup> groups =
        group_by_speaker(cues, TRY(find_cue_speakers(project.folder, cues)));
    const Json record = TRY(record_with_edits(project));
    std::set<std::string> silent = find_cloned_speakers(record, groups);
    if (silent.empty())
        return std::vector<std::string>();
    const SpeakerAnalysis analysis = TRY(load_speaker_analysis(project.folder)).value_or(SpeakerAnalysis());
    std::erase_if(silent, [&](const std::string& speaker) {
        const double speech = total_seconds(find_speech(speaker, groups, analysis.turns));
        if (speech < LEAST_SPEECH)
            log_warn("lumastra_lib::services::speaker",
                     "[Speaker] Clone pre-check: speaker {} has {:.2f}s of speech (< min {:.1f}s), no usable "
                     "clone reference",
                     speaker, speech, LEAST_SPEECH);
        return speech >= LEAST_SPEECH;
    });
    return std::vector(silent.begin(), silent.end());
}
