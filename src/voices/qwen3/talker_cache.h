// The large Qwen3 model together with all that it has read so far.
#pragma once

#include <cstdint>
#include <stop_token>
#include <vector>

#include "voices/qwen3/sessions.h"

struct TalkerState {           // at the newest position
    std::vector<float> logits; // of the next frame's first code
    std::vector<float> hidden;
};

class TalkerCache
{
public:
    explicit TalkerCache(const Qwen3Sessions& sessions);

    // Reads on: the whole prompt at first, then one row for each frame.
    Result<TalkerState> read(const EmbeddingRows& rows, std::stop_token stop);

private:
    Result<> keep_present(std::span<const Tensor> present);

    const Qwen3Sessions& m_sessions;
    std::vector<Tensor> m_past; // keys and values of each layer
    std::int64_t m_length = 0;  // rows read
};
