// An engine without a model: each text is a tone that lasts 60 ms a character.
#pragma once

#include <cmath>
#include <numbers>

#include "voices/engine.h"

inline std::vector<float> tone(double seconds, double frequency = 440, std::uint32_t rate = 24000)
{
    std::vector<float> samples(static_cast<std::size_t>(seconds * rate));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<float>(
            0.5 * std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i) / rate));
    return samples;
}

// What the engine answers to a text; tests replace it. Counts what it was asked.
struct ToneScript {
    std::function<Result<Speech>(const SpeechTask&)> speak = [](const SpeechTask& task) -> Result<Speech> {
        return Speech{.samples = tone(0.06 * static_cast<double>(task.text.size()))};
    };
    std::vector<std::uint64_t> seeds;
    std::vector<std::string> texts;
    int loaded = 0;
};
inline ToneScript TONES;

struct ToneVoice : ClonedVoice {
    Result<Speech> speak(const SpeechTask& task, std::stop_token) override
    {
        TONES.seeds.push_back(task.seed);
        TONES.texts.emplace_back(task.text);
        return TONES.speak(task);
    }
};

struct ToneModel : SpeechModel {
    std::uint32_t sample_rate() const override { return 24000; }
    Result<std::size_t> count_tokens(std::string_view text) override { return text.size(); }
    Result<std::unique_ptr<ClonedVoice>> clone_voice(const std::optional<std::filesystem::path>&,
                                                     const std::string&, std::stop_token) override
    {
        return std::make_unique<ToneVoice>();
    }
};

inline EngineRules tone_rules()
{
    return {
        .tag = "Tones",
        .log = "tones",
        .scratch_folder = "_tones_tmp",
        .tokens_at_once = 75,
        .seed_per_cue = 7919,
        .prepare_text = [](std::string_view text, std::string_view) { return std::string(text); },
        .judge = [](const Attempt&) { return Verdict{}; },
        .load = [](const std::filesystem::path&, std::stop_token) -> Result<std::unique_ptr<SpeechModel>> {
            ++TONES.loaded;
            return std::make_unique<ToneModel>();
        }};
}
