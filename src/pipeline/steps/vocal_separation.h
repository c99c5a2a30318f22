// Voices apart from the background: what other steps need of it.
#pragma once

#include "pipeline/step_context.h"

enum class SeparationEngine { Roformer, Demucs };
SeparationEngine select_separation_engine(); // as the settings say

// Makes voice/roformer_vocals.wav where it is missing: speakers are told apart best by it. Fails only when
// the run was cancelled; any other trouble is logged and leaves no file.
Result<> ensure_roformer_vocals(const StepContext& context);

// For recognition: makes voice/vocals.wav where it is missing and can be made, in the first `share` percent
// of the step. Fails only when the run was cancelled, or the film has no sound.
Result<> separate_vocals_for_asr(const StepContext& context, int share);
