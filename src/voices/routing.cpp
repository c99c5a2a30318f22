#include "voices/routing.h"

#include <algorithm>

#include "base/text.h"

namespace {

constexpr std::string_view CLOUD_LANGUAGES[] = {"zh", "en"};
constexpr std::string_view QWEN3_LANGUAGES[] = {"zh", "ja", "ko", "de", "fr", "pt", "es", "it"};
constexpr std::string_view CHATTERBOX_LANGUAGES[] = {"ar", "pl", "da", "sv", "el", "tr", "en", "ru"};

// From the best to the one that speaks everything.
constexpr SpeechRoute ROUTES[] = {
    {"professional", "", "", CLOUD_LANGUAGES},
    {"quality", "Qwen3-TTS-ONNX", "Quality mode - Qwen3-TTS ONNX (CPU/GPU)", QWEN3_LANGUAGES},
    {"quality", "Chatterbox-Multilingual-ONNX", "Quality mode - Chatterbox Multilingual (gap languages, CPU)",
     CHATTERBOX_LANGUAGES},
    {"fast", "MOSS-TTS-Nano-100M-ONNX", "CPU inference (FP32)", {}},
};

}

std::string base_language(std::string_view code)
{
    return to_lower(code.substr(0, code.find('-')));
}

const SpeechRoute& choose_speech_route(std::string_view tts_model, std::string_view language)
{
    const std::string base = base_language(language);
    const SpeechRoute* route = std::ranges::find(ROUTES, tts_model, &SpeechRoute::tier);
    if (route == std::end(ROUTES)) // an unknown tier is the fast one
        return ROUTES[std::size(ROUTES) - 1];
    while (!route->languages.empty() && std::ranges::find(route->languages, base) == route->languages.end())
        ++route;
    return *route;
}
