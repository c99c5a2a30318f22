// Between sound and the codes of the MOSS audio codec.
#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <vector>

#include "voices/moss/frame.h"
#include "voices/moss/sessions.h"

// A voice to clone: for each frame of its recording the codes, one for each codebook. May be empty.
using PromptCodes = std::vector<std::vector<std::int32_t>>;

Result<PromptCodes> prepare_prompt_codes(const std::filesystem::path& reference,
                                         const NativeSessions& sessions, std::stop_token stop);

// One channel at the codec's rate.
Result<std::vector<float>> decode_frames_to_audio(const NativeSessions& sessions,
                                                  const std::vector<AudioFrame>& frames,
                                                  std::stop_token stop);
