// What all speech recognisers have in common: the sound they hear, and the files that their answer becomes. A
// recogniser itself is one function that turns Speech into a Recognition.
#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "speech/timed_segment.h"

struct Speech {
    static constexpr int SAMPLE_RATE = 16000;

    std::filesystem::path file; // sound or video
    std::vector<float> samples; // one channel, without the silence at its end

    double seconds() const { return static_cast<double>(samples.size()) / SAMPLE_RATE; }
};
Result<Speech> load_speech(const std::filesystem::path& file, std::stop_token stop);

struct Recognition {
    std::string engine, model;
    std::string language;            // a code such as "en", or "unknown"
    std::vector<TimedSegment> lines; // short enough for subtitles
};
using RecognitionProgress = std::function<void(int percent)>;

// Writes the subtitles, and asr_raw.json beside them. Gives the language: "zh" for every kind of Chinese,
// unless `wanted`, which the user chose, names its traditional script.
Result<std::string> write_recognition(const std::filesystem::path& srt, const Speech& speech,
                                      const Recognition& heard, std::string_view wanted);

// The lines as they were heard, from the record beside the subtitles at `srt`; nothing when there is none.
// Those that lack a member are left out.
Result<std::vector<TimedSegment>> read_asr_raw(const std::filesystem::path& srt);
