// The two results of a separation while they grow: "<stem>.part" files beside the final ones, valid WAV files
// after every window, and a small record that says what they belong to. So a killed run loses one window.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/open_file.h"
#include "base/result.h"
#include "separation/separation.h"

// What a run works on. Stems of a run with another record are not continued.
struct StemJob {
    std::uint32_t format = 1; // of this record
    std::uint64_t total_frames = 0;
    std::uint64_t n_chunks = 0;
    std::uint64_t window = 0, overlap = 0; // frames
    std::uint64_t input_bytes = 0, input_mtime_ns = 0;
    std::uint64_t model_bytes = 0, model_mtime_ns = 0;

    bool operator==(const StemJob&) const = default;
};

struct StereoFrame {
    float left = 0, right = 0; // full scale 1
};

std::filesystem::path partial_stem_path(const std::filesystem::path& stem);
std::filesystem::path stem_checkpoint_path(const std::filesystem::path& vocals);

// How many frames of an earlier run of this job can be kept; else why there are none.
Result<std::uint64_t> check_stem_checkpoint(const Stems& stems, const StemJob& job);

// Said before an hour of work, not after it: whether so many frames fit into a WAV file, and onto the disk
// beside those of an earlier run.
Result<> check_stem_space(const Stems& stems, std::uint64_t frames, std::uint64_t kept_frames);

// Removes what an unfinished run left behind.
void discard_partial_stems(const Stems& stems);

// One growing stem.
class StemFile
{
public:
    static Result<StemFile> open(const std::filesystem::path& partial, std::uint64_t kept_frames);
    Result<> append(StereoFrame frame);
    Result<> write_header(std::uint64_t frames); // once all of them are in the file
    Result<> close();

private:
    StemFile(std::filesystem::path path, OpenFile file) : m_path(std::move(path)), m_file(std::move(file)) {}
    Result<> flush();
    std::filesystem::path m_path;
    OpenFile m_file;
    std::string m_buffer;
};

class StemOutputs
{
public:
    // Keeps the first `kept_frames` of an earlier run. Without a job no later run continues this one.
    static Result<StemOutputs> open(const Stems& stems, const std::optional<StemJob>& job,
                                    std::uint64_t kept_frames);

    std::uint64_t frames_written() const { return m_frames; }
    Result<> write_frame(StereoFrame vocals, StereoFrame background);
    // What was written so far survives a crash from here on.
    Result<> finalize_header();
    // Puts both under their final names, or neither: then what stood there stands again.
    Result<> publish();

private:
    StemOutputs(const Stems& stems, StemFile vocals, StemFile background, std::uint64_t frames)
        : m_stems(stems), m_vocals(std::move(vocals)), m_background(std::move(background)), m_frames(frames)
    {}
    Stems m_stems;
    StemFile m_vocals, m_background;
    std::uint64_t m_frames; // in both since the beginning
};
