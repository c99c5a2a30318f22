#include "media/wav.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <limits>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/numbers.h"
#include "base/open_file.h"
#include "base/process.h"

static_assert(std::endian::native == std::endian::little, "WAV files are little-endian, and so are we");

namespace {

constexpr std::uint32_t UNKNOWN_SIZE = 0xFFFFFFFF; // what a writer leaves that could not go back
constexpr std::uint16_t PCM = 1, IEEE_FLOAT = 3, EXTENSIBLE = 0xFFFE;
constexpr std::size_t BLOCK = 1 << 16; // bytes converted at a time

template <class T>
T take(const char* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

template <class T>
void append(std::string& bytes, T value)
{
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}

struct WavInput {
    explicit WavInput(const fs::path& path) : file(::open(path.c_str(), O_RDONLY | O_CLOEXEC))
    {
        struct stat status {};
        if (file && ::fstat(file, &status) == 0 && S_ISREG(status.st_mode))
            size = static_cast<std::uint64_t>(status.st_size);
    }

    // How many of the bytes are there.
    std::size_t read(std::uint64_t offset, std::span<char> bytes) const
    {
        std::size_t filled = 0;
        while (filled < bytes.size()) {
            ssize_t got = ::pread(file, bytes.data() + filled, bytes.size() - filled,
                                  static_cast<off_t>(offset + filled));
            if (got < 0 && errno == EINTR)
                continue;
            if (got <= 0)
                break;
            filled += static_cast<std::size_t>(got);
        }
        return filled;
    }

    OpenFile file;
    std::uint64_t size = 0;
};

namespace {

struct FormatChunk {
    std::uint16_t encoding = 0, channels = 0, bits_per_sample = 0;
    std::uint32_t sample_rate = 0, byte_rate = 0;
};

struct WavHeader {
    FormatChunk format;
    std::uint64_t data_begin = 0;
    std::uint32_t declared_bytes = 0;
    std::uint64_t present_bytes = 0;
};

FormatChunk parse_format(const char* chunk, std::size_t size)
{
    FormatChunk format{.encoding = take<std::uint16_t>(chunk),
                       .channels = take<std::uint16_t>(chunk + 2),
                       .bits_per_sample = take<std::uint16_t>(chunk + 14),
                       .sample_rate = take<std::uint32_t>(chunk + 4),
                       .byte_rate = take<std::uint32_t>(chunk + 8)};
    if (format.encoding == EXTENSIBLE && size >= 26)
        format.encoding = take<std::uint16_t>(chunk + 24);
    return format;
}

// Walks the chunks up to "data"; other chunks may stand anywhere before it.
Result<WavHeader> read_header(const WavInput& file)
{
    char start[12];
    if (file.read(0, start) < sizeof start)
        return failure("the file is too short for a WAV header");
    std::string_view kind(start, 4);
    // RF64 is RIFF for more than 4 GiB; its sizes are the unknown ones.
    if ((kind != "RIFF" && kind != "RF64") || std::string_view(start + 8, 4) != "WAVE")
        return failure("not a RIFF/WAVE file");

    WavHeader header;
    bool has_format = false;
    char chunk[8];
    for (std::uint64_t at = sizeof start; file.read(at, chunk) == sizeof chunk;) {
        std::string_view name(chunk, 4);
        std::uint32_t size = take<std::uint32_t>(chunk + 4);
        at += sizeof chunk;
        if (name == "fmt ") {
            char body[40];
            std::size_t got = file.read(at, std::span(body, std::min<std::size_t>(size, sizeof body)));
            if (got < 16)
                return failure("the format chunk is too short");
            header.format = parse_format(body, got);
            has_format = true;
        } else if (name == "data") {
            if (!has_format)
                return failure("the samples come before their format");
            header.data_begin = at;
            header.declared_bytes = size;
            header.present_bytes = file.size - std::min(at, file.size);
            return header;
        }
        at += size + size % 2; // chunks are padded to even sizes
    }
    return failure("no data chunk");
}

std::uint64_t usable_bytes(std::uint32_t declared, std::uint64_t present)
{
    return declared == UNKNOWN_SIZE ? present : std::min<std::uint64_t>(declared, present);
}

template <class Sample>
void convert(const char* bytes, std::span<float> out, float scale)
{
    for (std::size_t index = 0; index < out.size(); index++)
        out[index] = static_cast<float>(take<Sample>(bytes + index * sizeof(Sample))) * scale;
}

void convert_24_bits(const char* bytes, std::span<float> out)
{
    // Read into the upper three bytes, the sign comes by itself.
    for (float& sample : out) {
        std::int32_t value = 0;
        std::memcpy(reinterpret_cast<char*>(&value) + 1, bytes, 3);
        sample = static_cast<float>(value) * 0x1p-31f;
        bytes += 3;
    }
}

void to_floats(const WavFormat& format, const char* bytes, std::span<float> out)
{
    bool is_float = format.kind == SampleKind::Float;
    switch (format.bits_per_sample) {
    case 8: // the only unsigned width
        for (std::size_t index = 0; index < out.size(); index++)
            out[index] = static_cast<float>(static_cast<unsigned char>(bytes[index]) - 128) * 0x1p-7f;
        return;
    case 16:
        return convert<std::int16_t>(bytes, out, 0x1p-15f);
    case 24:
        return convert_24_bits(bytes, out);
    case 32:
        return is_float ? convert<float>(bytes, out, 1) : convert<std::int32_t>(bytes, out, 0x1p-31f);
    default:
        return convert<double>(bytes, out, 1);
    }
}

bool is_readable(const WavFormat& format)
{
    if (format.kind == SampleKind::Float)
        return format.bits_per_sample == 32 || format.bits_per_sample == 64;
    return format.bits_per_sample % 8 == 0 && format.bits_per_sample >= 8 && format.bits_per_sample <= 32;
}

}

Result<WavReader> WavReader::open(const fs::path& path)
{
    auto file = std::make_shared<WavInput>(path);
    if (!file->file)
        return failure("{}", system_error(errno));
    WavHeader header = TRY(read_header(*file));
    if (header.format.encoding != PCM && header.format.encoding != IEEE_FLOAT)
        return failure("unsupported encoding {}", header.format.encoding);

    WavReader reader;
    reader.m_file = std::move(file);
    reader.m_format = {.channels = header.format.channels,
                       .sample_rate = header.format.sample_rate,
                       .bits_per_sample = header.format.bits_per_sample,
                       .kind = header.format.encoding == PCM ? SampleKind::Integer : SampleKind::Float};
    if (!is_readable(reader.m_format))
        return failure("unsupported sample width of {} bits", reader.m_format.bits_per_sample);
    reader.m_data_begin = header.data_begin;
    if (std::size_t frame = reader.frame_bytes()) {
        std::uint64_t declared =
            header.declared_bytes == UNKNOWN_SIZE ? header.present_bytes : header.declared_bytes;
        reader.m_frames = declared / frame;
        reader.m_frames_present = usable_bytes(header.declared_bytes, header.present_bytes) / frame;
    }
    return reader;
}

Result<> WavReader::check_present(std::uint64_t first, std::uint64_t count) const
{
    if (first > m_frames_present || count > m_frames_present - first)
        return failure("the file ends after {} of {} frames", m_frames_present, m_frames);
    return {};
}

Result<> WavReader::read_bytes(std::uint64_t offset, std::span<char> bytes) const
{
    errno = 0;
    if (m_file->read(m_data_begin + offset, bytes) < bytes.size())
        return failure("{}", errno ? system_error(errno) : "the file ends too early");
    return {};
}

Result<> WavReader::read(std::uint64_t first, std::span<float> samples) const
{
    TRY(check_present(first, samples.size() / std::max<std::size_t>(m_format.channels, 1)));
    const std::size_t width = m_format.bits_per_sample / 8;
    std::vector<char> buffer(std::min(BLOCK, samples.size() * width));
    std::uint64_t offset = first * frame_bytes();
    while (!samples.empty()) {
        std::span<float> block = samples.first(std::min(samples.size(), BLOCK / width));
        std::span<char> bytes(buffer.data(), block.size() * width);
        TRY(read_bytes(offset, bytes));
        to_floats(m_format, bytes.data(), block);
        offset += bytes.size();
        samples = samples.subspan(block.size());
    }
    return {};
}

Result<> WavReader::read(std::uint64_t first, std::span<std::int16_t> samples) const
{
    if (m_format.bits_per_sample != 16)
        return failure("the samples have {} bits, not 16", m_format.bits_per_sample);
    TRY(check_present(first, samples.size() / std::max<std::size_t>(m_format.channels, 1)));
    return read_bytes(first * frame_bytes(),
                      {reinterpret_cast<char*>(samples.data()), samples.size() * sizeof(std::int16_t)});
}

Result<std::vector<float>> WavReader::read_mono(std::uint64_t first, std::size_t count) const
{
    const std::size_t channels = m_format.channels;
    TRY(check_present(first, count));
    std::vector<float> frames(count * channels);
    TRY(read(first, frames));
    if (channels == 2) {
        for (std::size_t index = 0; index < count; index++)
            frames[index] = (frames[2 * index] + frames[2 * index + 1]) * 0.5f;
    } else if (channels > 2) {
        for (std::size_t index = 0; index < count; index++) {
            float sum = 0;
            for (std::size_t channel = 0; channel < channels; channel++)
                sum += frames[index * channels + channel];
            frames[index] = sum / static_cast<float>(channels);
        }
    }
    frames.resize(channels ? count : 0);
    return frames;
}

std::int16_t to_sample16(float sample)
{
    return saturate<std::int16_t>(sample * 32767.0f);
}

std::string wav_header(const WavFormat& format, std::uint32_t data_bytes)
{
    bool is_float = format.kind == SampleKind::Float;
    auto frame = static_cast<std::uint16_t>(format.channels * format.bits_per_sample / 8);
    std::string bytes = "RIFF";
    append(bytes, data_bytes + 36);
    bytes += "WAVEfmt ";
    append(bytes, std::uint32_t{16});
    append(bytes, is_float ? IEEE_FLOAT : PCM);
    append(bytes, format.channels);
    append(bytes, format.sample_rate);
    append(bytes, format.sample_rate * frame);
    append(bytes, frame);
    append(bytes, format.bits_per_sample);
    bytes += "data";
    append(bytes, data_bytes);
    return bytes;
}

struct WavWriter::State {
    State(const fs::path& target_, const WavFormat& format_)
        : target(target_), staged(staging_path_beside(target_, "tmp")), format(format_)
    {}
    Result<> open()
    {
        file = OpenFile(::open(staged.path().c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
        if (!file)
            return failure("{}", system_error(errno));
        buffer = wav_header(format, 0);
        return {};
    }
    Result<> write(std::string_view bytes)
    {
        if (data_bytes + bytes.size() > std::numeric_limits<std::uint32_t>::max() - 36)
            return failure("a WAV file cannot hold more than 4 GiB");
        data_bytes += bytes.size();
        buffer += bytes;
        return buffer.size() < BLOCK ? Result<>() : flush();
    }
    Result<> flush()
    {
        if (!write_all(file, buffer))
            return failure("{}", system_error(errno));
        buffer.clear();
        return {};
    }
    Result<> complete()
    {
        TRY(flush());
        buffer = wav_header(format, static_cast<std::uint32_t>(data_bytes)); // now with the sizes
        if (::lseek(file, 0, SEEK_SET) < 0)
            return failure("{}", system_error(errno));
        TRY(flush());
        if (!file.close())
            return failure("{}", system_error(errno));
        return {};
    }

    fs::path target;
    StagingGuard staged;
    WavFormat format;
    OpenFile file;
    std::string buffer;
    std::uint64_t data_bytes = 0;
};

WavWriter::WavWriter(std::unique_ptr<State> state) : m_state(std::move(state)) {}
WavWriter::WavWriter(WavWriter&&) noexcept = default;
WavWriter::~WavWriter() = default;

Result<WavWriter> WavWriter::create(const fs::path& target, const WavFormat& format)
{
    auto state = std::make_unique<State>(target, format);
    bool is_float = format.kind == SampleKind::Float;
    Result<> opened = format.bits_per_sample == (is_float ? 32 : 16)
                          ? state->open()
                          : failure("unsupported sample width of {} bits", format.bits_per_sample);
    if (!opened)
        return failure("Failed to create staging WAV beside {}: {}", target.string(), opened.error());
    return WavWriter(std::move(state));
}

Result<> WavWriter::write(std::span<const std::int16_t> samples)
{
    if (m_state->format.kind == SampleKind::Integer)
        return m_state->write({reinterpret_cast<const char*>(samples.data()), samples.size_bytes()});
    std::vector<float> converted(samples.size());
    convert<std::int16_t>(reinterpret_cast<const char*>(samples.data()), converted, 0x1p-15f);
    return write(converted);
}

Result<> WavWriter::write(std::span<const float> samples)
{
    if (m_state->format.kind == SampleKind::Float)
        return m_state->write({reinterpret_cast<const char*>(samples.data()), samples.size_bytes()});
    std::vector<std::int16_t> converted(samples.size());
    std::ranges::transform(samples, converted.begin(), to_sample16);
    return write(converted);
}

Result<> WavWriter::finish()
{
    if (Result<> completed = m_state->complete(); !completed)
        return failure("Failed to finalize staging WAV for {}: {}", m_state->target.string(),
                       completed.error());
    return rename_into_place(m_state->staged.path(), m_state->target);
}

Result<> write_wav(const fs::path& file, std::span<const std::int16_t> samples, std::uint32_t sample_rate)
{
    WavWriter::State state(file, {.sample_rate = sample_rate});
    if (Result<> opened = state.open(); !opened)
        return failure("Failed to create WAV file {}: {}", file.string(), opened.error());
    std::string_view bytes(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
    if (Result<> written = state.write(bytes); !written)
        return failure("Failed to write sample: {}", written.error());
    if (Result<> completed = state.complete(); !completed)
        return failure("Failed to finalize WAV file {}: {}", file.string(), completed.error());
    return rename_into_place(state.staged.path(), file);
}

Result<PlanarWav> read_wav_planar(const fs::path& file)
{
    Result<WavReader> reader = WavReader::open(file);
    if (!reader)
        return failure("Failed to open WAV file {}: {}", file.string(), reader.error());
    const WavFormat& format = reader->format();
    if (format.bits_per_sample == 8)
        return failure("Unsupported bit depth: {}", format.bits_per_sample);
    const std::uint64_t frames = reader->frames();
    if (reader->frames_present() < frames)
        return failure("Failed to read sample {}: the file ends too early",
                       reader->frames_present() * format.channels);

    std::vector<float> interleaved(frames * format.channels);
    TRY(reader->read(0, interleaved));
    PlanarWav wav{.sample_rate = format.sample_rate, .bits_per_sample = format.bits_per_sample};
    wav.channels.assign(format.channels, std::vector<float>(frames));
    for (std::size_t index = 0; index < interleaved.size(); index++)
        wav.channels[index % format.channels][index / format.channels] = interleaved[index];
    return wav;
}

namespace {

Result<WavSamples> read_16_bit_samples(const WavReader& reader)
{
    const std::size_t channels = reader.format().channels;
    WavSamples wav{.sample_rate = reader.format().sample_rate};
    if (reader.frames_present() < reader.frames())
        return failure("Failed to read samples: the file ends too early");
    wav.samples.resize(reader.frames() * channels);
    if (Result<> got = reader.read(0, wav.samples); !got)
        return failure("Failed to read samples: {}", got.error());
    if (channels <= 1)
        return wav;
    for (std::size_t frame = 0; frame < reader.frames(); frame++) {
        std::int32_t sum = 0;
        for (std::size_t channel = 0; channel < channels; channel++)
            sum += wav.samples[frame * channels + channel];
        wav.samples[frame] = static_cast<std::int16_t>(sum / static_cast<std::int32_t>(channels));
    }
    wav.samples.resize(reader.frames());
    return wav;
}

}

Result<WavSamples> read_wav_samples(const fs::path& file)
{
    Result<WavReader> reader = WavReader::open(file);
    if (!reader)
        return failure("Failed to open WAV file {}: {}", file.string(), reader.error());
    if (reader->format().bits_per_sample == 16)
        return read_16_bit_samples(*reader);

    PlanarWav planar = TRY(read_wav_planar(file));
    WavSamples wav{.sample_rate = planar.sample_rate};
    wav.samples.resize(reader->frames());
    for (std::size_t frame = 0; frame < wav.samples.size(); frame++) {
        float sum = 0;
        for (const std::vector<float>& channel : planar.channels)
            sum += channel[frame];
        wav.samples[frame] = to_sample16(sum / static_cast<float>(planar.channels.size()));
    }
    return wav;
}

double WavDataInfo::seconds() const
{
    return static_cast<double>(usable_bytes(declared_bytes, present_bytes)) / byte_rate;
}

std::optional<WavDataInfo> read_wav_data_info(const fs::path& path)
{
    WavInput file(path);
    Result<WavHeader> header = read_header(file);
    if (!header || header->format.byte_rate == 0)
        return {};
    return WavDataInfo{header->declared_bytes, header->present_bytes, header->format.byte_rate};
}

std::optional<std::uint32_t> read_wav_sample_rate(const fs::path& path)
{
    Result<WavHeader> header = read_header(WavInput(path));
    if (!header)
        return {};
    return header->format.sample_rate;
}

std::optional<double> wav_duration_secs(const fs::path& path)
{
    std::optional<WavDataInfo> info = read_wav_data_info(path);
    if (!info)
        return {};
    return info->seconds();
}

fs::path sibling_path(const fs::path& path, std::string_view name)
{
    fs::path folder = path.parent_path();
    return (folder.empty() ? fs::temp_directory_path() : folder) / name;
}
