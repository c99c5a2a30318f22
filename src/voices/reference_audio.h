// The recording whose voice an engine clones. Each engine wants it at a rate and in an order of its own, so
// this has the steps and not the whole way.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

#include "base/result.h"

struct ReferenceAudio {
    std::vector<float> samples; // one channel
    std::uint32_t sample_rate = 0;
};
// The first 15 seconds of any sound file, at least one sample long. What is no WAV file goes through ffmpeg,
// which makes it one at `converted_rate`. `tag` and `log` are the engine's, as in EngineRules.
Result<ReferenceAudio> load_reference_audio(const std::filesystem::path& file, std::uint32_t converted_rate,
                                            std::string_view tag, const char* log, std::stop_token stop);

// Takes away rumble below the voice.
void highpass_80hz(std::span<float> samples, std::uint32_t sample_rate);

void normalize_peak(std::span<float> samples); // to a peak of -3 dB; silence stays silent
