// Speaking faster without a higher voice.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Overlaps short frames of the sound where their waves match (WSOLA). The result is shorter by about 1 /
// speed; sound of less than one frame of 40 ms stays as it is.
std::vector<std::int16_t> wsola_stretch(std::span<const std::int16_t> samples, double speed,
                                        std::uint32_t sample_rate);
