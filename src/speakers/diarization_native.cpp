#include "speakers/diarization_native.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/tasks.h"
#include "media/audio.h"
#include "speakers/speaker_groups.h"
#include "speech/sherpa_onnx.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::diarization_native";

// The bar's way through the analysis, in percent.
constexpr int ANALYSIS_BEGINS = 25, ANALYSIS_ENDS = 90;

using Diarizer = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarization,
                                 ReleasedBy<SherpaOnnxDestroyOfflineSpeakerDiarization>>;
using Outcome = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarizationResult,
                                ReleasedBy<SherpaOnnxOfflineSpeakerDiarizationDestroyResult>>;
using Segments = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarizationSegment,
                                 ReleasedBy<SherpaOnnxOfflineSpeakerDiarizationDestroySegment>>;

Result<Diarizer> load_diarizer(const DiarizationRequest& request)
{
    if (!path_exists(request.segmentation_model))
        return failure("Segmentation model not found: {}", request.segmentation_model.string());
    if (!path_exists(request.embedding_model))
        return failure("Embedding model not found: {}", request.embedding_model.string());
    SherpaOnnxOfflineSpeakerDiarizationConfig options{
        .segmentation = {.pyannote = {request.segmentation_model.c_str(), 0.1F},
                         .num_threads = 2,
                         .provider = "cpu"},
        .embedding = {.model = request.embedding_model.c_str(), .num_threads = 2, .provider = "cpu"},
        .clustering = {.num_clusters = request.speaker_count.value_or(-1), .threshold = 0.6F},
        .min_duration_on = 0.3F,
        .min_duration_off = 0.5F,
    };
    Diarizer diarizer =
        call_sherpa_onnx([&] { return Diarizer(SherpaOnnxCreateOfflineSpeakerDiarization(&options)); });
    if (!diarizer)
        return failure(ErrorKind::UnusableModel,
                       "Failed to create diarization pipeline (model loading error)");
    return diarizer;
}

double to_milliseconds(float seconds)
{
    return std::round(static_cast<double>(seconds) * 1000) / 1000;
}

// Holds all that the library touches. It cannot be stopped before it has heard the whole film once, so a
// cancelled analysis is left behind and ends by itself, after minutes at most.
struct Analysis {
    Diarizer diarizer;
    std::vector<float> samples;

    std::mutex lock;
    std::condition_variable_any ended;
    const MediaProgress* progress;                 // guarded by lock; null when nobody waits any more
    bool has_ended = false;                        // guarded by lock
    std::optional<std::vector<SpeakerTurn>> turns; // guarded by lock; nothing when it failed
};

// The library goes on whatever this answers: only an exception leaves it.
struct Abandoned {};
std::int32_t report(std::int32_t done, std::int32_t total, void* argument)
{
    auto& analysis = *static_cast<Analysis*>(argument);
    std::lock_guard held(analysis.lock);
    if (!analysis.progress)
        throw Abandoned();
    (*analysis.progress)(ANALYSIS_BEGINS + (ANALYSIS_ENDS - ANALYSIS_BEGINS) * done / std::max(total, 1),
                         "Analyzing speakers...");
    return 0;
}

std::optional<std::vector<SpeakerTurn>> find_turns(Analysis& analysis)
{
    return call_sherpa_onnx([&]() -> std::optional<std::vector<SpeakerTurn>> {
        Outcome outcome;
        try {
            outcome.reset(SherpaOnnxOfflineSpeakerDiarizationProcessWithCallback(
                analysis.diarizer.get(), analysis.samples.data(),
                static_cast<std::int32_t>(analysis.samples.size()), report, &analysis));
        } catch (const Abandoned&) {
        }
        if (!outcome)
            return {};
        std::vector<SpeakerTurn> turns;
        const int count = SherpaOnnxOfflineSpeakerDiarizationResultGetNumSegments(outcome.get());
        Segments segments(
            count < 1 ? nullptr : SherpaOnnxOfflineSpeakerDiarizationResultSortByStartTime(outcome.get()));
        for (int i = 0; segments && i < count; i++) {
            const auto& segment = segments.get()[i];
            turns.push_back({to_milliseconds(segment.start), to_milliseconds(segment.end),
                             speaker_label(segment.speaker)});
        }
        return turns;
    });
}

// Returns soon when `stop` comes; the analysis then belongs to its thread.
void run_or_leave(const std::shared_ptr<Analysis>& analysis, std::stop_token stop)
{
    background_tasks().spawn("diarization", [analysis](std::stop_token) {
        auto turns = find_turns(*analysis);
        std::lock_guard held(analysis->lock);
        analysis->turns = std::move(turns);
        analysis->has_ended = true;
        analysis->ended.notify_all();
    });
    std::unique_lock held(analysis->lock);
    analysis->ended.wait(held, stop, [&] { return analysis->has_ended; });
    analysis->progress = nullptr;
}

// The library ends the whole program when it hears a voice in a window that reaches past the sound's end.
// Whole seconds leave no such window.
void fill_last_second(std::vector<float>& samples, std::uint32_t sample_rate)
{
    samples.resize((samples.size() + sample_rate - 1) / sample_rate * sample_rate);
}

void end_with_the_sound(std::vector<SpeakerTurn>& turns, double duration)
{
    std::erase_if(turns, [&](const SpeakerTurn& turn) { return turn.start >= duration; });
    for (SpeakerTurn& turn : turns)
        turn.end = std::min(turn.end, duration);
}

Result<DiarizationOutput> diarize(const DiarizationRequest& request, const MediaProgress& progress,
                                  std::stop_token stop)
{
    log_info(LOG, "[Diarize Native] Starting: seg={}, emb={}", request.segmentation_model,
             request.embedding_model);
    progress(5, "Loading speaker models...");
    auto analysis = std::make_shared<Analysis>();
    analysis->diarizer = TRY(load_diarizer(request));
    analysis->progress = &progress;
    DiarizationOutput output;
    output.sample_rate = static_cast<std::uint32_t>(
        SherpaOnnxOfflineSpeakerDiarizationGetSampleRate(analysis->diarizer.get()));

    progress(15, "Loading audio...");
    analysis->samples = TRY(load_analysis_row(request.audio, output.sample_rate, stop));
    if (analysis->samples.empty())
        return failure("Audio is empty or unreadable: {}", request.audio.string());
    const std::size_t count = analysis->samples.size();
    const double duration = static_cast<double>(count) / output.sample_rate;
    log_info(LOG, "[Diarize Native] Audio loaded: {} samples ({:.1f}s @ {}Hz)", count, duration,
             output.sample_rate);

    progress(ANALYSIS_BEGINS, "Analyzing speakers...");
    fill_last_second(analysis->samples, output.sample_rate);
    run_or_leave(analysis, stop);
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!analysis->turns)
        return failure("Diarization failed (process returned None)");
    output.samples = std::move(analysis->samples);
    output.samples.resize(count);
    output.turns = std::move(*analysis->turns);
    end_with_the_sound(output.turns, duration);
    log_info(LOG, "[Diarize Native] Detected {} speakers, {} segments", count_speakers(output.turns),
             output.turns.size());

    if (!request.speaker_count) {
        auto voiceprint =
            load_speaker_embedding(request.embedding_model, output.samples, output.sample_rate, stop);
        output.turns = regroup_speakers(
            std::move(output.turns), voiceprint ? *voiceprint : [](double, double) { return std::nullopt; });
    }
    const std::size_t speakers = count_speakers(output.turns);
    progress(100, fmt::format("Complete, detected {} speakers", speakers));
    log_info(LOG, "[Diarize Native] Complete: {} speakers, {} turns", speakers, output.turns.size());
    return output;
}

}

Result<DiarizationOutput> run_speaker_diarization(const DiarizationRequest& request,
                                                  const MediaProgress& progress, std::stop_token stop)
{
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    Result<DiarizationOutput> output = diarize(request, progress, stop);
    if (output && request.speaker_count && !stop.stop_requested()) {
        const auto found = static_cast<int>(count_speakers(output->turns));
        if (found < *request.speaker_count) {
            log_warn(
                LOG,
                "[Diarize Native] Forced clustering requested {} speakers but got {} (degenerate cluster "
                "wiped by min_duration_on); retrying with auto clustering",
                *request.speaker_count, found);
            DiarizationRequest free = request;
            free.speaker_count.reset();
            output->samples = {}; // of a long film they fill half a gigabyte
            output = diarize(free, progress, stop);
        }
    }
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!output)
        return failure("Speaker diarization failed: {}", output.error());
    return output;
}
