// The feeling with which each subtitle line is said, heard by SenseVoice.
#pragma once

#include <filesystem>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "media/ffmpeg.h"
#include "speech/sensevoice_asr.h"

struct SegmentEmotion {
    int index = 0;             // the line's place in the subtitles
    double start = 0, end = 0; // seconds
    std::string emotion;       // "happy", "sad", "angry", "neutral", "unknown", or another word of the model
    std::string event;         // "Speech", "BGM", "Laughter", ...
    std::string lang;
};
void to_json(JsonRecord& json, const SegmentEmotion& emotion);

struct EmotionRequest {
    std::filesystem::path audio;
    std::filesystem::path subtitles;
    std::filesystem::path model_dir;
    std::shared_ptr<SenseVoiceRecognizer> recognizer; // null: loaded from the folder
};

// One record for each line, in their order. Blocks.
Result<std::vector<SegmentEmotion>> recognize_emotions(const EmotionRequest& request,
                                                       const MediaProgress& progress, std::stop_token stop);
