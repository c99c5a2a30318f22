// A dub with a voice for each speaker.
#pragma once

#include <vector>

#include "pipeline/steps/speaker_voices.h"
#include "pipeline/steps/speech_plan.h"
#include "voices/spoken_clips.h"
#include "voices/synthesis_outcome.h"

// Speaks the lines of one speaker after the other, then lays all on voice/target.wav by their times. Gives
// the lines that nobody could speak.
Result<std::vector<DroppedCue>> synthesize_speakers(const StepContext& context, const SpeechPlan& plan,
                                                    const SpeakerAnalysis& analysis, SpokenClips& spoken);
