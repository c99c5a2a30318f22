// Whether a voice sounds female or male, told by its pitch alone. Calls block, and need no model.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

#include "base/result.h"

enum class Gender { Unknown, Female, Male };
std::string_view gender_text(Gender gender); // "unknown", "female", "male"

struct GenderEstimate {
    Gender gender = Gender::Unknown; // also of silence, of noise, and of much less than a second
    std::optional<double> median_f0; // the voice's pitch in Hz; nothing when the gender is unknown
};

struct SoundSpan {
    double start = 0, end = 0; // seconds from the beginning of the file
};

// One answer for each span, in their order. A missing file is no failure: all are then unknown.
Result<std::vector<GenderEstimate>> detect_segment_genders(const std::filesystem::path& audio,
                                                           std::span<const SoundSpan> segments,
                                                           std::stop_token stop = {});
// Of one speaker's recording; the middle 10 s decide.
Result<GenderEstimate> detect_file_gender(const std::filesystem::path& audio, std::stop_token stop = {});

// For several lists of spans of one file: the sound is loaded once.
struct GenderAudio {
    std::vector<float> samples; // one channel; empty when the file is missing
    std::uint32_t sample_rate = 16000;
};
Result<GenderAudio> load_gender_audio(const std::filesystem::path& audio, std::stop_token stop = {});
// What `stop` kept it from hearing is unknown.
std::vector<GenderEstimate> detect_gender_per_segment(const GenderAudio& audio,
                                                      std::span<const SoundSpan> segments,
                                                      std::stop_token stop = {});

// `label` names the sound in the log.
GenderEstimate estimate_gender(std::span<const float> samples, std::uint32_t sample_rate,
                               std::string_view label);
