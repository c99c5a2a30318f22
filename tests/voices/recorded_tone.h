// A voice to clone that is nothing but a pitch, and how it is recognised again.
#pragma once

#include <cmath>
#include <numbers>
#include <span>

#include <doctest/doctest.h>

#include "media/wav.h"

inline fs::path write_tone(const fs::path& file, double hertz, double level, std::uint32_t rate,
                           std::uint16_t channels)
{
    WavWriter wav = WavWriter::create(file, {.channels = channels, .sample_rate = rate}).value();
    std::vector<float> samples;
    for (std::uint32_t index = 0; index < 2 * rate; index++)
        samples.insert(samples.end(), channels,
                       static_cast<float>(level * std::sin(2 * std::numbers::pi * hertz * index / rate)));
    REQUIRE(wav.write(samples));
    REQUIRE(wav.finish());
    return file;
}

inline double pitch_of(std::span<const float> samples, std::uint32_t rate)
{
    int rises = 0;
    for (std::size_t index = 1; index < samples.size(); index++)
        rises += samples[index - 1] < 0 && samples[index] >= 0;
    return static_cast<double>(rises) * rate / static_cast<double>(samples.size());
}
