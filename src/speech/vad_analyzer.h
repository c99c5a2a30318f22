// Where people speak in a WAV file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <stop_token>
#include <vector>

#include "base/result.h"

// In samples at 16 kHz, whatever the file's own rate.
struct SpeechSpan {
    std::int32_t start = 0;
    std::int32_t length = 0;
};

struct SpeechSegment {
    double start = 0, end = 0; // seconds
};

// With the Silero model. A file without speech is a failure, so that the lists are never empty.
Result<std::vector<SpeechSpan>> detect_speech_samples(const std::filesystem::path& wav,
                                                      const std::filesystem::path& model,
                                                      std::stop_token stop = {});
Result<std::vector<SpeechSegment>> get_speech_segments(const std::filesystem::path& wav,
                                                       const std::filesystem::path& model,
                                                       std::stop_token stop = {});

// Copies only the speech, as one channel; gives its length in seconds.
Result<double> extract_speech_wav(const std::filesystem::path& input, const std::filesystem::path& output,
                                  const std::filesystem::path& model, std::stop_token stop = {});

// By cue index: how many seconds after the cue's start its voice begins.
using OnsetMap = std::map<int, double>;

// Measures the loudness; needs no model. `output` is a JSON file that keeps the answer.
Result<OnsetMap> analyze_voice_onsets(const std::filesystem::path& wav,
                                      const std::filesystem::path& subtitles,
                                      const std::filesystem::path& output, std::stop_token stop = {});

// Recognisers begin a line up to many seconds before it is said. Rewrites the subtitles.
Result<> begin_lines_with_voices(const std::filesystem::path& wav, const std::filesystem::path& subtitles,
                                 std::stop_token stop = {});
