#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/time.h"
#include "models/model_registry.h"
#include "models/onnx_util.h"
#include "pipeline/engine_progress.h"
#include "pipeline/log.h"
#include "pipeline/steps/correct_subtitles.h"
#include "pipeline/steps/steps.h"
#include "pipeline/steps/vocal_separation.h"
#include "projects/project.h"
#include "projects/project_edit.h"
#include "projects/project_facts.h"
#include "speakers/diarization_native.h"
#include "speakers/line_speakers.h"
#include "speakers/line_split.h"
#include "speakers/speaker_groups.h"
#include "speech/recognition.h"
#include "subtitles/gender_split_map.h"

namespace {

constexpr const char* SEGMENTATION = "sherpa-onnx-pyannote-segmentation-3.0";
constexpr const char* EMBEDDING = "3dspeaker-eres2net-onnx";
constexpr const char* MODELS = "sherpa-onnx-pyannote-segmentation-3.0+3dspeaker-eres2net";

std::optional<int> requested_speakers(const Json& project)
{
    const int count = member_or(project, "num_speakers", 0);
    return count > 0 ? std::optional(count) : std::nullopt;
}

struct Sound {
    fs::path file;
    bool is_voices_only = false;
};

// The voices alone where the user counted them: music must not count as one more.
Result<Sound> choose_sound(const StepContext& context)
{
    auto sound_named = [&](std::string_view name) {
        return resolve_with_legacy_path(context.project_dir, voice_dir, name);
    };
    const fs::path vocals = sound_named("vocals.wav");
    Sound sound;
    sound.file = TRY(find_sound(context, {"original.wav", "vocals.wav"}));
    if (!requested_speakers(context.project))
        return sound;

    const bool by_demucs = select_separation_engine() == SeparationEngine::Demucs;
    if (by_demucs) // whose voices keep more of the music
        TRY(ensure_roformer_vocals(context));
    if (fs::path better = sound_named("roformer_vocals.wav"); path_exists(better))
        sound = {better, true};
    else if (!by_demucs && path_exists(vocals))
        sound = {vocals, true};
    log_info(PIPELINE_LOG, "[Pipeline] Diarization input: {}", sound.file);
    return sound;
}

struct Diarization {
    DiarizationOutput output;
    fs::path embedding_model;
};

Result<Diarization> diarize(const StepContext& context, const fs::path& audio)
{
    context.show_message("pipeline.model.diarization");
    DiarizationRequest request{.audio = audio, .speaker_count = requested_speakers(context.project)};
    auto with_both = [&](const fs::path& folder) -> Result<Diarization> {
        request.embedding_model = folder / "speaker_embedding.onnx";
        context.show_message("pipeline.speaker_diarize.running");
        auto progress = [&](int percent, std::string_view text) {
            show_engine_progress(context, percent, text);
        };
        DiarizationOutput output = TRY(run_speaker_diarization(request, progress, context.stop));
        return Diarization{std::move(output), request.embedding_model};
    };
    return with_model(SEGMENTATION, context.stop, [&](const fs::path& folder) -> Result<Diarization> {
        request.segmentation_model = folder / "segmentation.onnx";
        // Loaded for a look: the library loads both models at once and does not say which one is damaged.
        TRY(create_cpu_session(request.segmentation_model, 1, "Diarize", Arena::Off));
        return with_model(EMBEDDING, context.stop, with_both);
    });
}

std::vector<TimedSegment> read_chunks(const fs::path& subtitles)
{
    Result<std::vector<TimedSegment>> chunks = read_asr_raw(subtitles);
    if (chunks)
        return *std::move(chunks);
    log_error(PIPELINE_LOG,
              "[Pipeline] asr_raw.json beside {}: {}, so this run splits text by time instead of by speaker "
              "boundaries",
              subtitles, chunks.error());
    return {};
}

// Each line of the file then has one speaker. The speakers are kept by line, so what counts is the file.
Result<std::vector<SrtCue>> split_subtitles(const fs::path& subtitles, const std::vector<SpeakerTurn>& turns)
{
    std::vector<SrtCue> lines = TRY(read_srt_file(subtitles));
    std::vector<SrtCue> split =
        split_lines_at_speaker_changes(lines, align_chunks_to_lines(lines, read_chunks(subtitles)), turns);
    if (split.size() == lines.size())
        return lines;
    if (Result<> written = write_srt_file(subtitles, split); !written) {
        log_warn(PIPELINE_LOG, "[Pipeline] Failed to write split SRT: {}", written.error());
        return lines;
    }
    std::error_code ignored;
    fs::remove(subtitles.parent_path() / "emotions.json", ignored); // of the lines before
    log_info(PIPELINE_LOG, "[Pipeline] Split SRT: {} → {} segments at speaker boundaries", lines.size(),
             split.size());
    return split;
}

std::vector<SpeakerTurn> find_line_speakers(const std::vector<SrtCue>& lines, const Diarization& found,
                                            std::stop_token stop)
{
    const DiarizationOutput& output = found.output;
    std::vector<std::string> labels = assign_temporal_speakers(lines, output.turns);
    auto voiceprint =
        load_speaker_embedding(found.embedding_model, output.samples, output.sample_rate, std::move(stop));
    if (voiceprint)
        labels = refine_segment_speakers(lines, output.turns, std::move(labels), *voiceprint);
    else
        log_warn(PIPELINE_LOG, "[Pipeline] Refine: {}, keeping temporal labels", voiceprint.error());
    std::vector<SpeakerTurn> spoken;
    for (std::size_t i = 0; i < lines.size(); i++) {
        const SoundSpan span = span_of(lines[i]);
        spoken.push_back({span.start, span.end, labels[i]});
    }
    return spoken;
}

}

Result<> run_speaker_diarize_step(const StepContext& context)
{
    log_info(PIPELINE_LOG, "[Pipeline] Speaker diarization step started");
    const Sound sound = TRY(choose_sound(context));
    const Diarization found = TRY(diarize(context, sound.file));
    const std::vector<SpeakerTurn>& turns = found.output.turns;

    const fs::path subtitles = resolve_with_legacy_path(context.project_dir, srt_dir, "original.srt");
    const std::vector<SrtCue> lines = TRY(split_subtitles(subtitles, turns));
    SpeakerAnalysis analysis{
        .model = fmt::format("{}{}", MODELS, sound.is_voices_only ? "+roformer-vocals" : ""),
        .analyzed_at = local_rfc3339_text(),
        .source_audio = sound.file,
        .turns = turns,
        .recognized_lines = find_line_speakers(lines, found, context.stop),
    };
    for (const SpeakerTurn& line : analysis.recognized_lines)
        analysis.segment_speakers[std::to_string(analysis.segment_speakers.size() + 1)] = line.speaker;
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    std::error_code ignored;
    fs::remove(gender_split_map_path(context.project_dir), ignored); // it told of the lines before
    (void)make_folder(srt_dir(context.project_dir));
    if (Result<> saved = save_speaker_analysis(context.project_dir, analysis); !saved)
        return failure("Failed to write speaker data: {}", saved.error());
    fs::remove(pre_edit_path(speaker_analysis_path(context.project_dir)), ignored);

    const std::size_t count = count_speakers(turns);
    log_info(PIPELINE_LOG, "[Pipeline] Speaker diarization completed: {} speakers, {} segments", count,
             lines.size());
    (void)update_project_fields(context.project_id,
                                {{"speaker_count", count}, {"speaker_diarize_done", true}});
    const bool is_to_correct = context.project.value(LINES_CORRECTED, Json()) == false;
    return is_to_correct ? correct_remix_lines(context) : Result<>();
}
