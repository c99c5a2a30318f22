// Who speaks when in a recording, found by neural models through sherpa-onnx.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <vector>

#include "base/result.h"
#include "media/ffmpeg.h"
#include "speakers/speaker.h"

struct DiarizationRequest {
    std::filesystem::path audio;
    std::filesystem::path segmentation_model, embedding_model;
    std::optional<int> speaker_count; // when the user knows it, above 0
};

struct DiarizationOutput {
    std::vector<SpeakerTurn> turns; // by their start; none in a recording without speech
    std::vector<float> samples;     // what was analysed, for those who compare voices
    std::uint32_t sample_rate = 0;
};

// Blocks, for minutes with a film. Finds fewer speakers than asked for when there are no more to be told
// apart.
Result<DiarizationOutput> run_speaker_diarization(const DiarizationRequest& request,
                                                  const MediaProgress& progress, std::stop_token stop);
