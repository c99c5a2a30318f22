// MOSS-TTS-Nano: the engine for every language, on any computer.
#pragma once

#include "voices/engine.h"

extern SpeechEngine MOSS_ENGINE;
