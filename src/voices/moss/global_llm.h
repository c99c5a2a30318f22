// The large MOSS model: it reads a request and speaks it, one frame after the other.
#pragma once

#include <cstdint>
#include <stop_token>
#include <vector>

#include "voices/moss/local_decoder.h"

// One generation: the same request and seed give the same frames.
class FrameGenerator
{
public:
    // `input_ids` holds the request's rows: [1, rows, row_width]. The sessions must outlive the generator.
    static Result<FrameGenerator> start(const NativeSessions& sessions, const Tensor& input_ids,
                                        std::uint64_t seed, std::stop_token stop);

    // Speaks on until the text is over, which gives true, or there are `budget` frames in all.
    Result<bool> generate_frames(std::size_t budget);
    const std::vector<AudioFrame>& frames() const { return m_frames; }

private:
    FrameGenerator(const NativeSessions& sessions, std::uint64_t seed, std::stop_token stop);
    Result<> prefill(const Tensor& input_ids);
    Result<> decode_step(const AudioFrame& frame);
    Result<> run(InferenceSession& session, const char* name, const std::vector<NamedTensor>& inputs);

    const NativeSessions* m_sessions;
    std::stop_token m_stop;
    FrameContext m_context;
    FrameDecoder m_decode_frame = nullptr;
    std::vector<Tensor> m_cache;     // the runtime's own, handed back as they are
    std::int32_t m_valid_length = 0; // positions in the cache
    std::vector<AudioFrame> m_frames;
};
