// Chatterbox Multilingual: the engine for quality in languages that Qwen3-TTS does not speak.
#pragma once

#include "voices/engine.h"

inline constexpr std::string_view CHATTERBOX_LANGUAGES[] = {"ar", "pl", "da", "sv", "el", "tr", "en", "ru"};

extern SpeechEngine CHATTERBOX_ENGINE;
