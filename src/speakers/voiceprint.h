// A voice as a vector of length 1: the closer two directions, the more alike the voices.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "base/result.h"

using Voiceprint = std::vector<float>;

// The voice heard from `start` to `end`, in seconds; nothing when that is too short to tell.
using VoiceprintOf = std::function<std::optional<Voiceprint>(double start, double end)>;

// Asks a model. The samples must outlive the answer, which knows no voice any more once `stop` was requested.
Result<VoiceprintOf> load_speaker_embedding(const std::filesystem::path& model,
                                            std::span<const float> samples, std::uint32_t sample_rate,
                                            std::stop_token stop);

float cosine_similarity(const Voiceprint& one, const Voiceprint& other); // -1 to 1
Voiceprint blend(std::span<const Voiceprint> voices);                    // the direction between them
