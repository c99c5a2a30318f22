#include "separation/separation.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <system_error>
#include <thread>
#include <vector>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "media/wav_source.h"
#include "models/onnx_util.h"
#include "separation/stems.h"
#include "separation/windows.h"

namespace {

constexpr std::uint64_t RATE = WavSource::SAMPLE_RATE;
constexpr int THREADS = 4;
constexpr std::size_t PROBE_PERIOD = 25; // windows between two looks at the memory
constexpr float LEAST_WEIGHT = 1e-8f;

// What sets one model apart from another.
struct Engine {
    const char* log;
    std::string_view label, tag;
    WindowGrid grid;
    // The model's outputs; the voices are the last. With no other, the background is what they leave of the
    // input.
    std::size_t sources;
    std::string_view output;
    bool uses_card;
    bool resumes;
    std::chrono::seconds least_limit;
    int loading_model, loading_audio, windows_begin, windows_end, saving; // percent
    std::string_view saving_text, done_text;
};

constexpr Engine ROFORMER{
    .log = "lumastra_lib::services::roformer_native",
    .label = "RoFormer",
    .tag = "[RoFormer Native]",
    .grid = {.window = 176400, .overlap = 66150, .fits_track = true},
    .sources = 1,
    .output = "sources",
    .uses_card = false,
    .resumes = true,
    .least_limit = std::chrono::minutes(5),
    .loading_model = 3,
    .loading_audio = 5,
    .windows_begin = 5,
    .windows_end = 85,
    .saving = 92,
    .saving_text = "Writing vocals...",
    .done_text = "Separation complete",
};

constexpr Engine DEMUCS{
    .log = "lumastra_lib::services::demucs_native",
    .label = "Demucs",
    .tag = "[Demucs Native]",
    .grid = {.window = 343980, .overlap = 85995, .fits_track = false},
    .sources = 4,
    .output = "stems",
    .uses_card = true,
    .resumes = false,
    .least_limit = std::chrono::minutes(30),
    .loading_model = 5,
    .loading_audio = 10,
    .windows_begin = 15,
    .windows_end = 85,
    .saving = 90,
    .saving_text = "Separation complete, saving...",
    .done_text = "Vocal separation complete",
};

double seconds_of(std::uint64_t frames)
{
    return static_cast<double>(frames) / static_cast<double>(RATE);
}

using Stereo = std::array<std::vector<float>, 2>; // left, right

// What the windows heard, each frame weighted; the first entry is the first frame not yet written.
struct Blend {
    explicit Blend(std::size_t window)
        : vocals{std::vector<float>(window), std::vector<float>(window)}, background(vocals), weight(window)
    {}
    void drop(std::size_t frames)
    {
        for (auto* row : {&vocals[0], &vocals[1], &background[0], &background[1], &weight}) {
            std::move(row->begin() + static_cast<std::ptrdiff_t>(frames), row->end(), row->begin());
            std::fill(row->end() - static_cast<std::ptrdiff_t>(frames), row->end(), 0.0f);
        }
    }
    Stereo vocals, background;
    std::vector<float> weight;
};

class Separation
{
public:
    Separation(const Engine& engine, const fs::path& input, const Stems& stems, const fs::path& model,
               const MediaProgress& progress, std::stop_token stop)
        : m_engine(engine), m_input(input), m_stems(stems), m_model(model), m_progress(progress), m_stop(stop)
    {}

    Result<> run()
    {
        log_info(m_engine.log, "{} Starting: input={}, model={}", m_engine.tag, m_input, m_model);
        m_progress(m_engine.loading_model, "Loading separation model...");
        m_session = TRY(m_engine.uses_card
                            ? create_cuda_session(m_model, THREADS, m_engine.label, m_stop)
                            : create_cpu_session(m_model, THREADS, m_engine.label, Arena::Off, m_stop));
        m_progress(m_engine.loading_audio, "Loading audio...");
        WavSource source = TRY(WavSource::open(m_input));
        m_total = source.frames();
        log_info(m_engine.log, "{} Audio ready: {} samples ({:.1f}s)", m_engine.tag, m_total,
                 seconds_of(m_total));
        m_windows = Windows(m_engine.grid, m_total);
        StemOutputs outputs = TRY(open_outputs());
        TRY(separate(source, outputs));

        m_progress(m_engine.saving, m_engine.saving_text);
        probe_memory(m_windows.count() + 1, "all chunks done, publishing");
        TRY(outputs.publish());
        m_progress(100, m_engine.done_text);
        return {};
    }

    // Whether it began to write, but not a single window.
    bool left_only_headers() const { return m_written == 0; }

private:
    Result<StemOutputs> open_outputs()
    {
        std::optional<StemJob> job;
        if (m_engine.resumes) {
            job = describe_job();
            Result<std::uint64_t> kept = check_stem_checkpoint(m_stems, *job);
            if (!kept)
                log_info(m_engine.log, "[WavSource] Starting over, not resuming: {}", kept.error());
            m_resume = m_windows.resume(kept.value_or(0));
        }
        if (m_resume.frame > 0)
            log_info(m_engine.log,
                     "{} Resuming from the checkpoint: {:.1f} of {:.1f} s already separated, re-deriving "
                     "window(s) {}..{} and continuing at {}/{}",
                     m_engine.tag, seconds_of(m_resume.frame), seconds_of(m_total), m_resume.primed,
                     m_resume.window, m_resume.window, m_windows.count());
        TRY(check_stem_space(m_stems, m_total, m_resume.frame));
        m_written = m_resume.frame;
        return StemOutputs::open(m_stems, job, m_resume.frame);
    }

    StemJob describe_job() const
    {
        FileStamp input = file_stamp(m_input).value_or(FileStamp{});
        FileStamp model = file_stamp(m_model).value_or(FileStamp{});
        return {.total_frames = m_total,
                .n_chunks = m_windows.count(),
                .window = m_engine.grid.window,
                .overlap = m_engine.grid.overlap,
                .input_bytes = input.bytes,
                .input_mtime_ns = static_cast<std::uint64_t>(std::max<std::int64_t>(input.modified_ns, 0)),
                .model_bytes = model.bytes,
                .model_mtime_ns = static_cast<std::uint64_t>(std::max<std::int64_t>(model.modified_ns, 0))};
    }

    Result<> separate(const WavSource& source, StemOutputs& outputs)
    {
        using Clock = std::chrono::steady_clock;
        const Clock::time_point begun = Clock::now();
        const auto limit = std::max(m_engine.least_limit, std::chrono::seconds(m_total * 60 / RATE));
        Blend blend(m_engine.grid.window);
        std::vector<float> sound(2 * m_engine.grid.window); // left, then right

        for (std::size_t index = m_resume.primed; index < m_windows.count(); index++) {
            if (Clock::now() - begun > limit)
                return failure("{} separation timed out after {}s (processed {}/{} chunks)", m_engine.label,
                               limit.count(), index, m_windows.count());
            show_progress(outputs.frames_written());
            TRY(read_window(source, index, sound));
            if (index % PROBE_PERIOD == 0)
                probe_memory(index + 2, fmt::format("window {}/{} decoded", index, m_windows.count()));
            add_window(index, TRY(hear(index, sound)), outputs.frames_written(), blend);
            if (index >= m_resume.window)
                TRY(write_finished(index, sound, blend, outputs));
        }
        log_info(m_engine.log, "{} Done: {} + {} ({:.1f}s audio, {:.1f}s inference)", m_engine.tag,
                 m_stems.vocals, m_stems.background, seconds_of(m_total),
                 std::chrono::duration<double>(Clock::now() - begun).count());
        return {};
    }

    void show_progress(std::uint64_t written)
    {
        auto range = static_cast<std::uint64_t>(m_engine.windows_end - m_engine.windows_begin);
        int percent =
            m_engine.windows_begin + static_cast<int>(written * range / std::max<std::uint64_t>(m_total, 1));
        m_progress(percent, fmt::format("Separating vocals ({}%)...", percent));
    }

    Result<> read_window(const WavSource& source, std::size_t index, std::vector<float>& sound) const
    {
        std::ranges::fill(sound, 0.0f);
        std::span<float> all(sound);
        return source.read(m_windows.start(index), all.first(m_windows.length(index)),
                           all.subspan(m_engine.grid.window, m_windows.length(index)));
    }

    Result<Tensor> hear(std::size_t index, const std::vector<float>& sound)
    {
        Result<Tensor> heard = run_model(sound);
        if (!heard && index == 0 && m_engine.uses_card && !m_stop.stop_requested()) {
            log_warn(m_engine.log,
                     "{} CoreML inference failed on first chunk: {}. Falling back to CPU-only session.",
                     m_engine.tag, heard.error());
            int processors = static_cast<int>(std::thread::hardware_concurrency());
            m_session.reset(); // its memory may be what was missing
            m_session = TRY(
                create_cpu_session(m_model, processors ? processors : 4, m_engine.label, Arena::Off, m_stop));
            m_progress(m_engine.windows_begin, "Retrying with CPU (CoreML incompatible)...");
            heard = run_model(sound);
        }
        if (!heard)
            return failure("ONNX inference failed at window {}/{}: {} [at failure: {}]", index,
                           m_windows.count(), heard.error(), describe_memory_status());
        return heard;
    }

    // Sources, channels and frames of the one window.
    Result<Tensor> run_model(const std::vector<float>& sound)
    {
        const auto &inputs = m_session->inputs(), &outputs = m_session->outputs();
        if (inputs.empty() || outputs.empty())
            return failure(ErrorKind::UnusableModel, "ONNX model produced no outputs");
        auto named = std::ranges::find(outputs, m_engine.output, &TensorInfo::name);
        const std::string& output = (named == outputs.end() ? outputs.begin() : named)->name;
        auto window = static_cast<std::int64_t>(m_engine.grid.window);
        std::vector<Tensor> heard = TRY(m_session->run(
            {{inputs[0].name, Tensor::borrow<float>({1, 2, window}, sound)}}, {output}, m_stop));

        const Shape& shape = heard[0].shape();
        if (heard[0].type() != TensorType::Float32)
            return failure(ErrorKind::UnusableModel,
                           "Failed to extract output tensor: its values are no 32-bit floats");
        if (shape.size() != 4)
            return failure(ErrorKind::UnusableModel, "ONNX output is not 4-dimensional");
        if (shape[0] < 1 || shape[1] < static_cast<std::int64_t>(m_engine.sources) || shape[2] < 2 ||
            shape[3] < window)
            return failure(ErrorKind::UnusableModel, "ONNX output has the shape ({})",
                           fmt::join(shape, ", "));
        return std::move(heard[0]);
    }

    void add_window(std::size_t index, const Tensor& heard, std::uint64_t written, Blend& blend) const
    {
        const float* values = heard.values<float>().data();
        const auto channels = static_cast<std::size_t>(heard.shape()[2]);
        const auto frames = static_cast<std::size_t>(heard.shape()[3]);
        const std::uint64_t start = m_windows.start(index);
        for (std::size_t frame = std::max(start, written) - start; frame < m_windows.length(index); frame++) {
            const std::size_t place = start + frame - written;
            const float share = m_windows.weight(index, frame);
            for (std::size_t channel = 0; channel < 2; channel++) {
                auto source = [&](std::size_t number) {
                    return values[(number * channels + channel) * frames + frame];
                };
                float others = 0;
                for (std::size_t number = 0; number + 1 < m_engine.sources; number++)
                    others += source(number);
                blend.vocals[channel][place] += share * source(m_engine.sources - 1);
                blend.background[channel][place] += share * others;
            }
            blend.weight[place] += share;
        }
    }

    // The frames that no later window reaches.
    Result<> write_finished(std::size_t index, const std::vector<float>& sound, Blend& blend,
                            StemOutputs& outputs)
    {
        const std::uint64_t written = outputs.frames_written();
        const std::uint64_t end = m_windows.finished(index);
        for (std::size_t place = 0; place < end - written; place++) {
            StereoFrame vocals, background;
            if (const float sum = blend.weight[place]; sum > LEAST_WEIGHT) {
                vocals = {blend.vocals[0][place] / sum, blend.vocals[1][place] / sum};
                const float* input = sound.data() + (written - m_windows.start(index)) + place;
                if (m_engine.sources > 1)
                    background = {blend.background[0][place] / sum, blend.background[1][place] / sum};
                else
                    background = {input[0] - vocals.left, input[m_engine.grid.window] - vocals.right};
            }
            TRY(outputs.write_frame(vocals, background));
        }
        blend.drop(end - written);
        TRY(outputs.finalize_header());
        m_written = end;
        return {};
    }

    void probe_memory(std::size_t number, std::string_view marker) const
    {
        mem_probe(number, fmt::format("{}: {}", m_engine.label, marker));
    }

    const Engine& m_engine;
    const fs::path& m_input;
    const Stems& m_stems;
    const fs::path& m_model;
    const MediaProgress& m_progress;
    std::stop_token m_stop;

    std::unique_ptr<InferenceSession> m_session;
    std::uint64_t m_total = 0; // frames
    Windows m_windows{m_engine.grid, 0};
    Windows::Resume m_resume;
    std::optional<std::uint64_t> m_written; // frames that a later run can go on from
};

Result<> separate(const Engine& engine, const fs::path& input, const Stems& stems, const fs::path& model,
                  const MediaProgress& progress, std::stop_token stop)
{
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!path_exists(model))
        return coded_failure("ERR_FILE_NOT_FOUND", "{} model not found: {}", engine.label, model.string());
    Separation separation(engine, input, stems, model, progress, stop);
    Result<> separated = separation.run();
    if (separated)
        return {};
    if (stop.stop_requested() || !engine.resumes || separation.left_only_headers())
        discard_partial_stems(stems);
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    return separated;
}

}

Result<> separate_roformer(const fs::path& input, const Stems& stems, const fs::path& model,
                           const MediaProgress& progress, std::stop_token stop)
{
    return separate(ROFORMER, input, stems, model, progress, stop);
}

Result<> separate_demucs(const fs::path& input, const Stems& stems, const fs::path& model,
                         const MediaProgress& progress, std::stop_token stop)
{
    return separate(DEMUCS, input, stems, model, progress, stop);
}

Result<> separate_vocals_discard_background(const fs::path& input, const fs::path& vocals,
                                            const fs::path& model, const MediaProgress& progress,
                                            std::stop_token stop)
{
    Stems stems{vocals, fs::path(vocals).replace_extension("bg_discard.wav")};
    Result<> separated = separate_roformer(input, stems, model, progress, stop);
    std::error_code ignored;
    fs::remove(stems.background, ignored);
    return separated;
}
