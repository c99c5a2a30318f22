// Models pause longer than people do. This shortens pauses between two stretches of speech.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct TrimmedSpeech {
    std::vector<float> samples;
    double removed_seconds = 0;
};

TrimmedSpeech trim_long_pauses(std::span<const float> samples, std::uint32_t sample_rate);
