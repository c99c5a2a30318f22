#include "speakers/diarization_native.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <span>

#include "base/child_job.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/joined_lines.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/process.h"
#include "base/released_by.h"
#include "base/text.h"
#include "media/audio.h"
#include "speakers/speaker_groups.h"
#include "speech/sherpa_onnx.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::diarization_native";

constexpr std::uint32_t SAMPLE_RATE = 16000; // that of both models

// The bar's way through the analysis, in percent.
constexpr int ANALYSIS_BEGINS = 25, ANALYSIS_ENDS = 90;

using Diarizer = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarization,
                                 ReleasedBy<SherpaOnnxDestroyOfflineSpeakerDiarization>>;
using Outcome = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarizationResult,
                                ReleasedBy<SherpaOnnxOfflineSpeakerDiarizationDestroyResult>>;
using Segments = std::unique_ptr<const SherpaOnnxOfflineSpeakerDiarizationSegment,
                                 ReleasedBy<SherpaOnnxOfflineSpeakerDiarizationDestroySegment>>;

Diarizer load_diarizer(const DiarizationRequest& request)
{
    SherpaOnnxOfflineSpeakerDiarizationConfig options{
        .segmentation = {.pyannote = {request.segmentation_model.c_str(), 0.1F},
                         .num_threads = 2,
                         .provider = "cpu"},
        .embedding = {.model = request.embedding_model.c_str(), .num_threads = 2, .provider = "cpu"},
        .clustering = {.num_clusters = request.speaker_count.value_or(-1), .threshold = 0.6F},
        .min_duration_on = 0.3F,
        .min_duration_off = 0.5F,
    };
    return call_sherpa_onnx([&] { return Diarizer(SherpaOnnxCreateOfflineSpeakerDiarization(&options)); });
}

double to_milliseconds(float seconds)
{
    return std::round(static_cast<double>(seconds) * 1000) / 1000;
}

template <class... Values>
void print_line(fmt::format_string<Values...> line, Values&&... values)
{
    fmt::print(line, std::forward<Values>(values)...);
    std::fputc('\n', stdout);
    std::fflush(stdout);
}

// The library's memory grows with the square of the sound's length: a film is heard in parts of about an
// hour. It ends the whole program when it hears a voice in a window that reaches past the sound's end. Whole
// seconds leave no such window.
std::size_t part_length(std::size_t sample_count)
{
    constexpr std::size_t HOUR = 3600;
    const std::size_t seconds = (sample_count + SAMPLE_RATE - 1) / SAMPLE_RATE;
    const std::size_t parts = std::max<std::size_t>((seconds + HOUR / 2) / HOUR, 1);
    return std::max<std::size_t>((seconds + parts - 1) / parts, 1) * SAMPLE_RATE;
}

void end_with_the_sound(std::vector<SpeakerTurn>& turns, double duration)
{
    std::erase_if(turns, [&](const SpeakerTurn& turn) { return turn.start >= duration; });
    for (SpeakerTurn& turn : turns)
        turn.end = std::min(turn.end, duration);
}

// Prints its progress in percent, a line for each step, then the turns: start, end, speaker. A speaker has
// another number in each part. False when the library fails.
bool print_turns(const SherpaOnnxOfflineSpeakerDiarization* diarizer, std::span<const float> samples)
{
    struct Part {
        std::size_t first = 0, size = 0, total = 0; // in samples
    };
    auto report = [](std::int32_t done, std::int32_t total, void* argument) -> std::int32_t {
        const Part& part = *static_cast<Part*>(argument);
        print_line("{}", (part.first + part.size * done / std::max(total, 1)) * 100 / part.total);
        return 0;
    };
    const std::size_t length = part_length(samples.size());
    int speakers = 0;
    for (Part part{.total = samples.size()}; part.first < samples.size(); part.first += length) {
        part.size = std::min(length, samples.size() - part.first);
        std::vector<float> sound(length);
        std::ranges::copy(samples.subspan(part.first, part.size), sound.begin());
        Outcome outcome = call_sherpa_onnx([&] {
            return Outcome(SherpaOnnxOfflineSpeakerDiarizationProcessWithCallback(
                diarizer, sound.data(), static_cast<std::int32_t>(sound.size()), report, &part));
        });
        if (!outcome)
            return false;
        const int count = SherpaOnnxOfflineSpeakerDiarizationResultGetNumSegments(outcome.get());
        Segments segments(
            count < 1 ? nullptr : SherpaOnnxOfflineSpeakerDiarizationResultSortByStartTime(outcome.get()));
        const double start = static_cast<double>(part.first) / SAMPLE_RATE;
        const int earlier_speakers = speakers;
        for (int i = 0; segments && i < count; i++) {
            const auto& turn = segments.get()[i];
            print_line("{} {} {}", start + to_milliseconds(turn.start), start + to_milliseconds(turn.end),
                       earlier_speakers + turn.speaker);
            speakers = std::max(speakers, earlier_speakers + turn.speaker + 1);
        }
    }
    return true;
}

// The library cannot be stopped, so it works in a process that can.
constexpr int UNUSABLE_MODEL = 2;
int find_turns(const std::vector<std::string>& arguments)
{
    const int speakers = parse_number<int>(arguments.at(3)).value_or(0);
    DiarizationRequest request{arguments[0], arguments[1], arguments[2],
                               speakers > 0 ? std::optional(speakers) : std::nullopt};
    Diarizer diarizer = load_diarizer(request);
    if (!diarizer)
        return UNUSABLE_MODEL;
    Result<std::vector<float>> samples = load_analysis_row(request.audio, SAMPLE_RATE);
    return samples && print_turns(diarizer.get(), *samples) ? 0 : 1;
}
const ChildJob FIND_TURNS("find-turns", find_turns);

Result<std::vector<SpeakerTurn>> find_turns_in_child(const DiarizationRequest& request,
                                                     const MediaProgress& progress, std::stop_token stop)
{
    std::vector<SpeakerTurn> turns;
    auto read = [&](std::string_view line) {
        const std::vector<std::string_view> fields = split(line, ' ');
        if (auto percent = parse_number<int>(line))
            progress(ANALYSIS_BEGINS + (ANALYSIS_ENDS - ANALYSIS_BEGINS) * *percent / 100,
                     "Analyzing speakers...");
        else if (fields.size() == 3)
            turns.push_back({parse_number<double>(fields[0]).value_or(0),
                             parse_number<double>(fields[1]).value_or(0),
                             speaker_label(parse_number<int>(fields[2]).value_or(0))});
    };
    JoinedLines lines;
    const ProcessResult ended = TRY(run_process(
        {.arguments = FIND_TURNS.command({request.audio, request.segmentation_model, request.embedding_model,
                                          std::to_string(request.speaker_count.value_or(0))})},
        stop, {.output = [&](std::string_view piece) { lines.add(piece, read); }, .errors = {}}));
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (ended.exit_code == UNUSABLE_MODEL)
        return failure(ErrorKind::UnusableModel,
                       "Failed to create diarization pipeline (model loading error)");
    if (ended.exit_code != 0)
        return failure("The analysis ended with {}: {}", ended.exit_code, trim(ended.errors));
    return turns;
}

Result<DiarizationOutput> diarize(const DiarizationRequest& request, const MediaProgress& progress,
                                  std::stop_token stop)
{
    log_info(LOG, "[Diarize Native] Starting: seg={}, emb={}", request.segmentation_model,
             request.embedding_model);
    for (const auto& [name, model] : {std::pair{"Segmentation", request.segmentation_model},
                                      std::pair{"Embedding", request.embedding_model}})
        if (!path_exists(model))
            return failure("{} model not found: {}", name, model.string());
    progress(15, "Loading audio...");
    DiarizationOutput output{.sample_rate = SAMPLE_RATE};
    output.samples = TRY(load_analysis_row(request.audio, SAMPLE_RATE, stop)); // for the child, too
    if (output.samples.empty())
        return failure("Audio is empty or unreadable: {}", request.audio.string());
    const double duration = static_cast<double>(output.samples.size()) / SAMPLE_RATE;
    log_info(LOG, "[Diarize Native] Audio loaded: {} samples ({:.1f}s @ {}Hz)", output.samples.size(),
             duration, SAMPLE_RATE);

    progress(ANALYSIS_BEGINS, "Analyzing speakers...");
    output.turns = TRY(find_turns_in_child(request, progress, stop));
    end_with_the_sound(output.turns, duration);
    log_info(LOG, "[Diarize Native] Detected {} speakers, {} segments", count_speakers(output.turns),
             output.turns.size());

    if (!request.speaker_count || part_length(output.samples.size()) < output.samples.size()) {
        auto voiceprint =
            load_speaker_embedding(request.embedding_model, output.samples, output.sample_rate, stop);
        output.turns = regroup_speakers(
            std::move(output.turns), voiceprint ? *voiceprint : [](double, double) { return std::nullopt; },
            request.speaker_count);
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
