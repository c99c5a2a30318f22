// Speech recognition with Whisper, run in this process.
#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "speech/recognition.h"

struct WhisperRequest {
    std::string language; // empty or "auto": Whisper finds out
    std::string model;    // "base", "small", "large-v3-turbo"
    std::filesystem::path models_dir;
};

// Blocks.
Result<Recognition> recognize_with_whisper(const Speech& speech, const WhisperRequest& request,
                                           const RecognitionProgress& progress, std::stop_token stop);
