// Takes the voices out of a sound. One file becomes two, the stems: the voices, and all the rest.
//
// Both stems are 16-bit stereo at 44.1 kHz, as long as the input, and appear together, when they are
// complete. The work takes minutes; memory does not grow with the length.
#pragma once

#include <filesystem>
#include <stop_token>

#include "base/result.h"
#include "media/ffmpeg.h"

struct Stems {
    std::filesystem::path vocals, background;
};

// With the Mel-band RoFormer, on the processor. A run that was killed or failed half-way goes on where it was
// when it is started again; a cancelled one leaves nothing.
Result<> separate_roformer(const std::filesystem::path& input, const Stems& stems,
                           const std::filesystem::path& model, const MediaProgress& progress,
                           std::stop_token stop);

// With Demucs, on an NVIDIA card where there is one. It always starts from the beginning.
Result<> separate_demucs(const std::filesystem::path& input, const Stems& stems,
                         const std::filesystem::path& model, const MediaProgress& progress,
                         std::stop_token stop);

// separate_roformer for callers that want the voices alone.
Result<> separate_vocals_discard_background(const std::filesystem::path& input,
                                            const std::filesystem::path& vocals,
                                            const std::filesystem::path& model, const MediaProgress& progress,
                                            std::stop_token stop);
