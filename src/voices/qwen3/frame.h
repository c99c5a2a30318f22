// One frame of speech, as the model chooses it and the codec turns it into sound.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

inline constexpr std::size_t CODES_OF_A_FRAME = 16;

using CodeFrame = std::array<std::int64_t, CODES_OF_A_FRAME>;
