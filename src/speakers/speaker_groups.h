// Which of the voices that a diarization tells apart are one person after all.
#pragma once

#include <string>
#include <vector>

#include "speakers/speaker.h"
#include "speakers/voiceprint.h"

std::string speaker_label(int number); // "SPEAKER_07"
std::size_t count_speakers(const std::vector<SpeakerTurn>& turns);

// The same turns with new labels: alike voices share one, and "SPEAKER_00" is who speaks most. Without a
// voice to compare, speakers who say next to nothing join those they talk over. With a `count`, the voices
// most alike are joined until no more speakers are left.
std::vector<SpeakerTurn> regroup_speakers(std::vector<SpeakerTurn> turns, const VoiceprintOf& voiceprint,
                                          std::optional<int> count = {});
