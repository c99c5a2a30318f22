// From the state of the large MOSS model to the codes of one frame.
#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "voices/moss/frame.h"
#include "voices/moss/sessions.h"
#include "voices/sampling.h"

// What one generation carries from frame to frame.
struct FrameContext {
    Tensor global_hidden = Tensor::own<float>({0}, {}); // the large model's state at the newest position
    SeededRng rng;                                      // draws every choice
    std::vector<std::vector<std::int32_t>> past;        // codes so far, a list for each codebook
    std::size_t step = 0;                               // frames so far
};

// Nothing: the speech is over.
using FrameDecoder = Result<std::optional<AudioFrame>> (*)(const NativeSessions& sessions,
                                                           FrameContext& context, std::stop_token stop);

// The best of the ways that the model has.
Result<FrameDecoder> choose_frame_decoder(const NativeSessions& sessions);
