// Qwen3-TTS: the engine whose voices sound most like the person, for eight languages.
#pragma once

#include "voices/engine.h"

extern SpeechEngine QWEN3_ENGINE;
