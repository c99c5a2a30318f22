#include "voices/routing.h"

#include <algorithm>

#include "base/text.h"
#include "voices/chatterbox/chatterbox.h"
#include "voices/moss/moss.h"
#include "voices/qwen3/qwen3.h"

namespace {

constexpr std::string_view CLOUD_LANGUAGES[] = {"zh", "en"};

constexpr std::string_view QWEN3_LANGUAGES[] = {"zh", "ja", "ko", "de", "fr", "pt", "es", "it"};
constexpr std::string_view QWEN3_MODELS[] = {"Qwen3-TTS-ONNX"};

constexpr std::string_view CHATTERBOX_MODELS[] = {"Chatterbox-Multilingual-ONNX"};

constexpr std::string_view MOSS_MODELS[] = {"MOSS-TTS-Nano-100M-ONNX", "MOSS-Audio-Tokenizer-Nano-ONNX"};

constexpr SpeechRoute ROUTES[] = {
    {"professional", {}, CLOUD_LANGUAGES, nullptr},
    {"quality", QWEN3_MODELS, QWEN3_LANGUAGES, &QWEN3_ENGINE},
    {"quality", CHATTERBOX_MODELS, CHATTERBOX_LANGUAGES, &CHATTERBOX_ENGINE, true},
    {"fast", MOSS_MODELS, {}, &MOSS_ENGINE},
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
        return speech_routes().back();
    while (!route->languages.empty() && std::ranges::find(route->languages, base) == route->languages.end())
        ++route;
    return *route;
}

std::span<const SpeechRoute> speech_routes()
{
    return ROUTES;
}
