// WAV files: one reader and one writer for the whole program.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/result.h"

enum class SampleKind { Integer, Float };

struct WavFormat {
    std::uint16_t channels = 1;
    std::uint32_t sample_rate = 0;
    std::uint16_t bits_per_sample = 16;
    SampleKind kind = SampleKind::Integer;

    bool operator==(const WavFormat&) const = default;
};

struct WavInput; // the open file

// Reads 8, 16, 24 and 32-bit integers and 32 and 64-bit floats, from any place of the file. Reads keep no
// position, so several threads may share a reader.
class WavReader
{
public:
    // Channels and rate are as the file says, 0 included.
    static Result<WavReader> open(const std::filesystem::path& file);

    const WavFormat& format() const { return m_format; }
    // Whole frames that the header declares. A streamed file, whose header does not know: what is there.
    std::uint64_t frames() const { return m_frames; }
    // Fewer than that in a file that was cut short.
    std::uint64_t frames_present() const { return m_frames_present; }

    // Interleaved samples from frame `first` on, full scale 1. Fails when the file does not hold them all.
    Result<> read(std::uint64_t first, std::span<float> samples) const;
    // The samples of a 16-bit file as they are; of no other.
    Result<> read(std::uint64_t first, std::span<std::int16_t> samples) const;
    // `count` frames, each mixed to one sample: the mean of its channels.
    Result<std::vector<float>> read_mono(std::uint64_t first, std::size_t count) const;

private:
    WavReader() = default;
    std::size_t frame_bytes() const { return m_format.channels * (m_format.bits_per_sample / 8u); }
    Result<> check_present(std::uint64_t first, std::uint64_t count) const;
    Result<> read_bytes(std::uint64_t offset, std::span<char> bytes) const;

    std::shared_ptr<const WavInput> m_file;
    WavFormat m_format;
    std::uint64_t m_data_begin = 0; // in the file
    std::uint64_t m_frames = 0;
    std::uint64_t m_frames_present = 0;
};

std::int16_t to_sample16(float sample); // x 32767, cut toward zero, saturating

// The 44 bytes before the samples, for writers that keep a file of their own.
std::string wav_header(const WavFormat& format, std::uint32_t data_bytes);

// Writes 16-bit integers or 32-bit floats into a staging file beside `target`. Only finish() moves it into
// place; without it nothing stays behind. Samples are interleaved.
class WavWriter
{
public:
    static Result<WavWriter> create(const std::filesystem::path& target, const WavFormat& format);
    WavWriter(WavWriter&&) noexcept;
    ~WavWriter();

    // Converted to the file's own kind. The failure is the bare reason.
    Result<> write(std::span<const std::int16_t> samples);
    Result<> write(std::span<const float> samples);
    Result<> finish();

private:
    struct State;
    friend Result<> write_wav(const std::filesystem::path&, std::span<const std::int16_t>, std::uint32_t);
    explicit WavWriter(std::unique_ptr<State> state);
    std::unique_ptr<State> m_state;
};

struct WavSamples {
    std::vector<std::int16_t> samples; // one channel
    std::uint32_t sample_rate = 0;
};
Result<WavSamples> read_wav_samples(const std::filesystem::path& file); // any channels are mixed to one

struct PlanarWav {
    std::vector<std::vector<float>> channels; // all of one length
    std::uint32_t sample_rate = 0;
    std::uint16_t bits_per_sample = 0;
};
Result<PlanarWav> read_wav_planar(const std::filesystem::path& file);

// One channel of 16 bits, replaced whole.
Result<> write_wav(const std::filesystem::path& file, std::span<const std::int16_t> samples,
                   std::uint32_t sample_rate);

// Header facts; nothing for what is no readable WAV file.
struct WavDataInfo {
    std::uint32_t declared_bytes = 0; // 0xFFFFFFFF in streamed files and above 4 GiB
    std::uint64_t present_bytes = 0;
    std::uint32_t byte_rate = 0; // never 0

    double seconds() const; // of what is both declared and present
};
std::optional<WavDataInfo> read_wav_data_info(const std::filesystem::path& file);
std::optional<std::uint32_t> read_wav_sample_rate(const std::filesystem::path& file);
std::optional<double> wav_duration_secs(const std::filesystem::path& file);

// A work folder or file beside `path`; in the system's temporary folder when the path names no folder.
std::filesystem::path sibling_path(const std::filesystem::path& path, std::string_view name);
