#include "editor/speaker_check.h"

#include <algorithm>

#include "base/log.h"
#include "pipeline/voice_groups.h"
#include "projects/project_edit.h"
#include "speakers/speaker.h"
#include "voices/role_choice.h"

namespace {

constexpr double LEAST_SPEECH = 1; // seconds

// Voices that a dub made for lines of one gender are nobody's own.
std::vector<std::string> cloned_speakers(const Json& record)
{
    std::vector<std::string> speakers;
    const Json voices = record.value("speaker_voice_map", Json());
    if (member_or(record, "enable_multi_speaker", false) && voices.is_object())
        for (const auto& [speaker, entry] : voices.items())
            if (member_or(entry, "role", "") == CLONE_VOICE && gender_of_label(speaker) == Gender::Unknown)
                speakers.push_back(speaker);
    return speakers;
}

}

Result<std::vector<std::string>> check_clone_references(const std::string& id)
{
    EditedProject project = TRY(open_edited_project(id));
    std::vector<std::string> silent = cloned_speakers(record_with_edits(project));
    if (silent.empty())
        return silent;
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
    return silent;
}
