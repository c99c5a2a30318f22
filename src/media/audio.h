// Taking sound out of media files, and measuring and changing its level.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "media/ffmpeg.h"

// The video's sound as a 16-bit stereo WAV at 44.1 kHz that keeps the video's times, also where sound begins
// late or has gaps. The WAV appears only when it is complete.
Result<> extract_audio_wav(const std::filesystem::path& video, const std::filesystem::path& wav,
                           const MediaProgress& progress, std::stop_token stop);

// Any sound file as a 16-bit WAV, replaced whole.
Result<> decode_to_wav(const std::filesystem::path& input, const std::filesystem::path& wav,
                       std::stop_token stop = {});

// Any media file as one channel of samples, full scale 1, at the rate asked for.
Result<std::vector<float>> load_audio_mono_f32(const std::filesystem::path& file, std::uint32_t sample_rate,
                                               std::stop_token stop = {});

// The same, kept beside the source for the next caller that asks for this file and rate.
Result<std::vector<float>> load_analysis_row(const std::filesystem::path& file, std::uint32_t sample_rate,
                                             std::stop_token stop = {});

// One channel, full scale 1. Noise is silence too, and so is a click.
bool is_silent(std::span<const float> samples, std::uint32_t sample_rate);

// Integrated loudness in LUFS (EBU R128).
Result<double> measure_loudness(const std::filesystem::path& audio, std::stop_token stop = {});
std::optional<double> parse_integrated_loudness(std::string_view ffmpeg_text);

// These write `output` and leave `input` alone; the caller looks at the result before it replaces anything.
Result<> normalize_loudness(const std::filesystem::path& input, const std::filesystem::path& output,
                            double target_lufs, std::stop_token stop = {});
Result<> adjust_wav_gain(const std::filesystem::path& input, double gain_db,
                         const std::filesystem::path& output, std::stop_token stop = {});
// +10 makes it a tenth louder. Fails when the result is not as long as the input.
Result<> adjust_wav_volume(const std::filesystem::path& input, int percent,
                           const std::filesystem::path& output, std::stop_token stop = {});
