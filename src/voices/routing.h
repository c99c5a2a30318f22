// Which engine speaks a language at the quality that the user chose.
#pragma once

#include <span>
#include <string>
#include <string_view>

struct SpeechEngine;

// "zh-TW" and "ZH" are both "zh".
std::string base_language(std::string_view code);

struct SpeechRoute {
    std::string_view tier; // "professional" (the cloud), "quality", "fast"
    // Ids in the catalogue; the engine is given the first one's folder.
    std::span<const std::string_view> models;
    std::span<const std::string_view> languages; // none: every language
    SpeechEngine* engine;                        // null: the cloud
    bool has_fallback = false;                   // when it fails, the last route speaks
};

// `tts_model` is the tier that the project asks for. A tier without the language gives way to the next one
// that has it, so the route's own tier may be a lower one. Whatever depends on the tier asks here, and only
// here.
const SpeechRoute& choose_speech_route(std::string_view tts_model, std::string_view language);

// From the best to the one that speaks every language.
std::span<const SpeechRoute> speech_routes();
