// Between sound and what the Qwen3 model works with: a voice is a row of numbers, speech is frames of codes.
#pragma once

#include <filesystem>
#include <stop_token>
#include <vector>

#include "voices/qwen3/frame.h"
#include "voices/qwen3/sessions.h"

// How a voice sounds: one row, as wide as the talker's.
using SpeakerEmbedding = std::vector<float>;

Result<SpeakerEmbedding> extract_speaker_embedding(const Qwen3Sessions& sessions,
                                                   const std::filesystem::path& reference,
                                                   std::stop_token stop);

// One channel at the model's rate.
Result<std::vector<float>> decode_codes_to_audio(const Qwen3Sessions& sessions,
                                                 const std::vector<CodeFrame>& frames, std::stop_token stop);
