// Speech recognition with SenseVoice, run in this process through sherpa-onnx.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "speech/recognition.h"

struct SherpaOnnxOfflineRecognizer;

// What the model says about one stretch of sound. The tags look like "<|en|>".
struct SenseVoiceRawResult {
    std::string text;
    std::string lang;
    std::string emotion;
    std::string event;
    std::vector<std::string> tokens;
    std::optional<std::vector<float>> timestamps; // of the tokens, in seconds
};

// The loaded model. Sharing it saves loading it again; one thread at a time decodes.
class SenseVoiceRecognizer
{
public:
    static Result<std::shared_ptr<SenseVoiceRecognizer>> create(const std::filesystem::path& model_dir);
    ~SenseVoiceRecognizer();
    SenseVoiceRecognizer(const SenseVoiceRecognizer&) = delete;
    SenseVoiceRecognizer& operator=(const SenseVoiceRecognizer&) = delete;

    // Mono samples at 16 kHz. Nothing when the model's answer cannot be read.
    std::optional<SenseVoiceRawResult> decode(std::span<const float> samples) const;

private:
    explicit SenseVoiceRecognizer(const SherpaOnnxOfflineRecognizer* handle) : m_handle(handle) {}
    const SherpaOnnxOfflineRecognizer* m_handle;
};

// Blocks. `vad_model` is Silero, which finds the pauses to cut long sound at, in a WAV file; without it the
// sound is cut every 20 s.
Result<Recognition> recognize_with_sensevoice(const Speech& speech, const SenseVoiceRecognizer& recognizer,
                                              const std::optional<std::filesystem::path>& vad_model,
                                              const RecognitionProgress& progress, std::stop_token stop);

std::string_view clean_sense_voice_tag(std::string_view tag); // "<|en|>" gives "en"
