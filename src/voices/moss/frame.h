// One frame of speech, and reading what the graphs that make it give back.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "models/inference.h"

inline constexpr std::size_t MOST_CODEBOOKS = 16;
inline constexpr std::size_t GLOBAL_LAYERS = 12; // of the large model, each with a key and a value cache
inline constexpr double FRAMES_PER_SECOND = 12.5;

using AudioFrame = std::array<std::int32_t, MOST_CODEBOOKS>; // 0 from the model's last codebook on

// The numbers of an output, whose type the model file decides.
template <class T>
Result<std::span<const T>> read_output(const Tensor& output, std::string_view name)
{
    if (output.type() != TENSOR_TYPE<T>)
        return failure("Failed to extract {}: it holds numbers of another type", name);
    return output.values<T>();
}
