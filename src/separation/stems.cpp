#include "separation/stems.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include <fcntl.h>

#include "base/files.h"
#include "base/json.h"
#include "base/process.h"
#include "media/wav.h"
#include "media/wav_source.h"

namespace {

constexpr WavFormat STEM_FORMAT{.channels = 2, .sample_rate = WavSource::SAMPLE_RATE};
constexpr std::uint64_t FRAME_BYTES = 4;
constexpr std::uint64_t HEADER_BYTES = 44;
constexpr std::uint64_t MOST_STEM_FRAMES = (0xFFFFFFFF - 36) / FRAME_BYTES; // 6 hours and three quarters
constexpr std::size_t BUFFER = 1 << 16;

Result<> check_length(std::uint64_t frames)
{
    if (frames > MOST_STEM_FRAMES)
        return failure("stem of {} bytes exceeds the WAV size fields", frames * FRAME_BYTES);
    return {};
}

struct JobField {
    const char* name;
    std::uint64_t StemJob::*value;
};
constexpr JobField JOB_FIELDS[] = {
    {"total_frames", &StemJob::total_frames},
    {"n_chunks", &StemJob::n_chunks},
    {"window", &StemJob::window},
    {"overlap", &StemJob::overlap},
    {"input_bytes", &StemJob::input_bytes},
    {"input_mtime_ns", &StemJob::input_mtime_ns},
    {"model_bytes", &StemJob::model_bytes},
    {"model_mtime_ns", &StemJob::model_mtime_ns},
};

std::string job_text(const StemJob& job)
{
    JsonRecord record{{"format", job.format}};
    for (const JobField& field : JOB_FIELDS)
        record[field.name] = job.*field.value;
    return pretty_json_text(record);
}

Result<StemJob> parse_job(std::string_view text)
{
    Json record = TRY(parse_json(text, RepeatedKeys::Refuse));
    StemJob job{.format = TRY(required_member<std::uint32_t>(record, "format"))};
    for (const JobField& field : JOB_FIELDS)
        job.*field.value = TRY(required_member<std::uint64_t>(record, field.name));
    return job;
}

std::string describe_differences(const StemJob& found, const StemJob& expected)
{
    std::vector<std::string> items;
    auto compare = [&](const char* what, std::uint64_t one, std::uint64_t other) {
        if (one != other)
            items.push_back(fmt::format("{} {} vs {}", what, one, other));
    };
    compare("format", found.format, expected.format);
    compare("frames", found.total_frames, expected.total_frames);
    compare("chunks", found.n_chunks, expected.n_chunks);
    if (found.window != expected.window || found.overlap != expected.overlap)
        items.push_back(fmt::format("grid {}/{} vs {}/{}", found.window, found.overlap, expected.window,
                                    expected.overlap));
    if (found.input_bytes != expected.input_bytes || found.input_mtime_ns != expected.input_mtime_ns)
        items.push_back(fmt::format("input {}B@{} vs {}B@{}", found.input_bytes, found.input_mtime_ns,
                                    expected.input_bytes, expected.input_mtime_ns));
    if (found.model_bytes != expected.model_bytes || found.model_mtime_ns != expected.model_mtime_ns)
        items.emplace_back("model changed");
    return fmt::format("{}", fmt::join(items, ", "));
}

// An earlier result, out of the way while new ones take its place.
class EarlierResult
{
public:
    explicit EarlierResult(fs::path file)
        : m_file(std::move(file)), m_kept(staging_path_beside(m_file, "wav"))
    {
        std::error_code ignored;
        if (fs::is_regular_file(m_file, ignored))
            fs::rename(m_file, m_kept.path(), ignored);
    }
    void restore() const
    {
        std::error_code ignored;
        fs::rename(m_kept.path(), m_file, ignored);
    }

private:
    fs::path m_file;
    StagingGuard m_kept;
};

Result<std::uint64_t> usable_frames(const fs::path& partial)
{
    std::error_code error;
    std::uint64_t size = fs::file_size(partial, error);
    if (error)
        return failure("{} missing: {}", partial.string(), system_error(error));
    if (size < HEADER_BYTES)
        return failure("{} is shorter than its header", partial.string());
    Result<WavReader> stem = WavReader::open(partial);
    if (!stem)
        return failure("{} has no readable header: {}", partial.string(), stem.error());
    if (const WavFormat& found = stem->format(); found != STEM_FORMAT)
        return failure("{} is not the stem format: {} channels, {} Hz, {} bits, {}", partial.string(),
                       found.channels, found.sample_rate, found.bits_per_sample,
                       found.kind == SampleKind::Integer ? "integers" : "floats");
    return stem->frames_present();
}

}

fs::path partial_stem_path(const fs::path& stem)
{
    return stem.parent_path() / (stem.filename().string() + ".part");
}

fs::path stem_checkpoint_path(const fs::path& vocals)
{
    return partial_stem_path(vocals) += ".job";
}

Result<std::uint64_t> check_stem_checkpoint(const Stems& stems, const StemJob& job)
{
    fs::path record = stem_checkpoint_path(stems.vocals);
    Result<std::string> text = read_file(record);
    if (!text)
        return failure("no checkpoint sidecar ({}): {}", record.string(), text.error());
    Result<StemJob> found = parse_job(*text);
    if (!found)
        return failure("unreadable checkpoint sidecar: {}", found.error());
    if (*found != job)
        return failure("checkpoint is for another run: {}", describe_differences(*found, job));

    std::uint64_t frames = job.total_frames;
    for (const fs::path& stem : {stems.vocals, stems.background})
        frames = std::min(frames, TRY(usable_frames(partial_stem_path(stem))));
    if (frames == 0)
        return failure("checkpoint holds no finalized frames");
    return frames;
}

Result<> check_stem_space(const Stems& stems, std::uint64_t frames, std::uint64_t kept_frames)
{
    TRY(check_length(frames));
    constexpr std::uint64_t MEGABYTE = 1 << 20;
    const std::uint64_t needed = 2 * (HEADER_BYTES + (frames - kept_frames) * FRAME_BYTES);
    std::error_code error;
    fs::space_info disk = fs::space(stems.vocals.parent_path(), error);
    if (!error && disk.available < needed)
        return failure("The separated sound needs {} MB: {}", needed / MEGABYTE + 1, system_error(ENOSPC));
    return {};
}

void discard_partial_stems(const Stems& stems)
{
    std::error_code ignored;
    for (const fs::path& file : {partial_stem_path(stems.vocals), partial_stem_path(stems.background),
                                 stem_checkpoint_path(stems.vocals)})
        fs::remove(file, ignored);
}

Result<StemFile> StemFile::open(const fs::path& partial, std::uint64_t kept_frames)
{
    // No link: in a project from somebody else it could lead to any file of the user's.
    StemFile stem(partial,
                  OpenFile(::open(partial.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0666)));
    if (!stem.m_file)
        return failure("Failed to open {}: {}", partial.string(), system_error(errno));
    auto size = static_cast<off_t>(HEADER_BYTES + kept_frames * FRAME_BYTES);
    if (::ftruncate(stem.m_file, size) != 0 || ::lseek(stem.m_file, size, SEEK_SET) < 0)
        return failure("Failed to size {}: {}", partial.string(), system_error(errno));
    TRY(stem.write_header(kept_frames));
    return stem;
}

Result<> StemFile::append(StereoFrame frame)
{
    for (float sample : {frame.left, frame.right}) {
        std::int16_t value = to_sample16(std::clamp(sample, -1.0f, 1.0f));
        m_buffer.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    return m_buffer.size() < BUFFER ? Result<>() : flush();
}

Result<> StemFile::flush()
{
    if (!write_all(m_file, m_buffer))
        return failure("Failed to write {}: {}", m_path.string(), system_error(errno));
    m_buffer.clear();
    return {};
}

Result<> StemFile::write_header(std::uint64_t frames)
{
    TRY(flush());
    TRY(check_length(frames));
    std::string header = wav_header(STEM_FORMAT, static_cast<std::uint32_t>(frames * FRAME_BYTES));
    if (::pwrite(m_file, header.data(), header.size(), 0) != static_cast<ssize_t>(header.size()))
        return failure("Failed to update header of {}: {}", m_path.string(), system_error(errno));
    return {};
}

Result<> StemFile::close()
{
    if (!m_file.close())
        return failure("Failed to write {}: {}", m_path.string(), system_error(errno));
    return {};
}

Result<StemOutputs> StemOutputs::open(const Stems& stems, const std::optional<StemJob>& job,
                                      std::uint64_t kept_frames)
{
    if (stems.vocals.has_parent_path())
        (void)make_folder(stems.vocals.parent_path()); // opening the files tells what is wrong
    StemFile vocals = TRY(StemFile::open(partial_stem_path(stems.vocals), kept_frames));
    StemFile background = TRY(StemFile::open(partial_stem_path(stems.background), kept_frames));
    fs::path record = stem_checkpoint_path(stems.vocals);
    // An older record would hand these frames to another engine's run.
    if (std::error_code ignored; !job)
        fs::remove(record, ignored);
    else if (Result<> written = write_file_atomic(record, job_text(*job)); !written)
        return failure("Failed to write {}: {}", record.string(), written.error());
    return StemOutputs(stems, std::move(vocals), std::move(background), kept_frames);
}

Result<> StemOutputs::write_frame(StereoFrame vocals, StereoFrame background)
{
    TRY(m_vocals.append(vocals));
    TRY(m_background.append(background));
    m_frames++;
    return {};
}

Result<> StemOutputs::finalize_header()
{
    TRY(m_vocals.write_header(m_frames));
    return m_background.write_header(m_frames);
}

Result<> StemOutputs::publish()
{
    TRY(finalize_header());
    TRY(m_vocals.close());
    TRY(m_background.close());

    // The old voices go first and the new ones come last: where voices stand, their background does too.
    EarlierResult vocals(m_stems.vocals), background(m_stems.background);
    std::error_code error;
    fs::rename(partial_stem_path(m_stems.background), m_stems.background, error);
    if (error) {
        background.restore();
        vocals.restore();
        return failure("Failed to publish background stem: {}", system_error(error));
    }
    fs::rename(partial_stem_path(m_stems.vocals), m_stems.vocals, error);
    if (error) {
        std::error_code ignored;
        fs::remove(m_stems.background, ignored);
        background.restore();
        vocals.restore();
        discard_partial_stems(m_stems);
        return failure("Failed to publish vocals stem: {}", system_error(error));
    }
    fs::remove(stem_checkpoint_path(m_stems.vocals), error);
    return {};
}
