// The one way to speech, whichever engine it takes.
#pragma once

#include <stop_token>
#include <string>

#include "base/result.h"
#include "voices/routing.h"
#include "voices/synthesis.h"

struct SpeechOrder {
    std::string tts_model; // the tier that the project asks for
    std::string speaker;   // a voice of the cloud; "": the one of the recording
    // Its model folder is found here.
    SynthesisRequest synthesis;
};

// choose_speech_route(), which fails where a voice of the cloud is wanted in a language that it does not
// speak.
Result<const SpeechRoute*> find_speech_route(const std::string& tts_model, const std::string& language,
                                             const std::string& cloud_speaker);

// Blocks. Fetches the models that are missing. The cloud too leaves clips, and lays them on the track by
// their cues' times.
Result<SynthesisOutcome> route_and_synthesize(SpeechOrder order);

// Fetches what the route needs before anybody waits for speech.
Result<> ensure_speech_models(const SpeechRoute& route, std::stop_token stop = {});

// Loads the model that the project's speech will need, if it is here already.
Result<> platform_preload(const std::string& tts_model, const std::string& language);
// Gives back the memory of all engines; waits for a synthesis under way.
Result<> release_speech_engines();
