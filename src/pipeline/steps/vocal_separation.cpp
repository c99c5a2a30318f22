#include "pipeline/steps/vocal_separation.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/system.h"
#include "base/text.h"
#include "models/model_registry.h"
#include "pipeline/cached_sessions.h"
#include "pipeline/engine_progress.h"
#include "pipeline/log.h"
#include "pipeline/steps/steps.h"
#include "projects/project_facts.h"
#include "separation/stems.h"
#include "settings/config.h"

namespace {

struct Engine {
    std::string_view name, model, file;
    std::uint64_t peak_megabytes;
    bool waits_for_memory; // does not start before that much is free
    decltype(&separate_roformer) separate;
};
constexpr Engine ROFORMER{.name = "roformer",
                          .model = "mel-band-roformer-vocals",
                          .file = "melband_roformer_vocals_int8_4s.onnx",
                          .peak_megabytes = 4096,
                          .waits_for_memory = true,
                          .separate = separate_roformer};
constexpr Engine DEMUCS{.name = "demucs",
                        .model = "htdemucs",
                        .file = "htdemucs.onnx",
                        .peak_megabytes = 5120,
                        .waits_for_memory = false,
                        .separate = separate_demucs};

const Engine& chosen_engine()
{
    return select_separation_engine() == SeparationEngine::Demucs ? DEMUCS : ROFORMER;
}

bool fits_memory(const Engine& engine)
{
    return !engine.waits_for_memory || memory_status().free_bytes >> 20 >= engine.peak_megabytes;
}

// Fetches the model first where it is missing.
Result<> separate(const Engine& engine, const fs::path& input, const Stems& stems,
                  const MediaProgress& progress, const StepContext& context)
{
    return with_model(engine.model, context.stop, [&](const fs::path& folder) {
        context.show_message("pipeline.vocals_separate.running");
        log_info(PIPELINE_LOG, "[Pipeline] Separating stems with {}, input={}", engine.name, input);
        return engine.separate(input, stems, folder / engine.file, progress, context.stop);
    });
}

// In words that say what to do.
std::unexpected<ErrorText> explain(const Engine& engine, const ErrorText& error)
{
    std::string memory = describe_memory_status();
    log_error(PIPELINE_LOG, "[Pipeline] {} separation failed: {} ({})", engine.name, error, memory);
    if (parse_error_code(error))
        return std::unexpected(error);
    if (error.kind == ErrorKind::OutOfMemory)
        return coded_failure("ERR_PIPELINE_FAILED",
                             "out of memory during vocal separation ({} MB of free commit needed); close "
                             "other applications or increase virtual memory, then retry this step [{}: {}; "
                             "mem after cleanup: {}]",
                             engine.peak_megabytes, engine.name, error, memory);
    return coded_failure("ERR_PIPELINE_FAILED",
                         "Audio separation failed, please try again. [{}: {}; mem: {}]", engine.name, error,
                         memory);
}

}

SeparationEngine select_separation_engine()
{
    bool demucs = to_lower(get_config_string("vocal_separation_engine")) == "demucs";
    log_info(PIPELINE_LOG, "[Pipeline] Vocal separation engine: {}",
             demucs ? "demucs (dev fallback)" : "roformer");
    return demucs ? SeparationEngine::Demucs : SeparationEngine::Roformer;
}

Result<> can_separate_vocals(const Json&)
{
    return expect_model(chosen_engine().model);
}

Result<> run_vocals_separate_step(const StepContext& context)
{
    release_tts_sessions();
    release_removal_tool_sessions();
    const Engine& engine = chosen_engine();
    if (!fits_memory(engine))
        return coded_failure("ERR_PIPELINE_FAILED",
                             "not enough memory available to separate audio ({} MB of free commit needed); "
                             "close other applications or increase virtual memory, then retry [{}]",
                             engine.peak_megabytes, describe_memory_status());
    const fs::path input = TRY(find_sound(context, {"original.wav"}));

    context.show_message("pipeline.model.separation");
    fs::path folder = voice_dir(context.project_dir);
    auto progress = [&](int percent, std::string_view) { context.report(percent); };
    Result<> separated =
        separate(engine, input, {folder / "vocals.wav", folder / "background.wav"}, progress, context);
    if (!separated && context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!separated)
        return explain(engine, separated.error());
    if (&engine == &DEMUCS && member_or(context.project, "num_speakers", 0) > 0)
        return ensure_roformer_vocals(context);
    return {};
}

Result<> ensure_roformer_vocals(const StepContext& context)
{
    fs::path vocals = voice_dir(context.project_dir) / "roformer_vocals.wav";
    if (path_exists(vocals)) {
        log_info(PIPELINE_LOG, "[Pipeline] RoFormer vocals already present, skipping separation: {}", vocals);
        return {};
    }
    fs::path input = resolve_with_legacy_path(context.project_dir, voice_dir, "original.wav");
    if (!path_exists(input))
        input = resolve_with_legacy_path(context.project_dir, voice_dir, "vocals.wav");
    if (!path_exists(input)) {
        log_warn(PIPELINE_LOG, "[Pipeline] RoFormer separation skipped: input audio missing in {}",
                 context.project_dir);
        return {};
    }
    context.show_message("pipeline.vocals_separate.running_for_diarize");
    Result<> separated = with_model(ROFORMER.model, context.stop, [&](const fs::path& folder) {
        return separate_vocals_discard_background(
            input, vocals, folder / ROFORMER.file,
            [&](int percent, std::string_view text) { show_engine_progress(context, percent, text); },
            context.stop);
    });
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (separated)
        log_info(PIPELINE_LOG, "[Pipeline] RoFormer vocals ready: {}", vocals);
    else
        log_warn(PIPELINE_LOG,
                 "[Pipeline] RoFormer separation failed (non-fatal, callers keep default input): {}",
                 separated.error());
    return {};
}

Result<> separate_vocals_for_asr(const StepContext& context, int share)
{
    auto find = [&](std::string_view name) {
        return resolve_with_legacy_path(context.project_dir, voice_dir, name);
    };
    const Stems stems{find("vocals.wav"), find("background.wav")};
    if (path_exists(stems.vocals))
        return {};
    const fs::path input = TRY(find_sound(context, {"original.wav"}));
    const Engine& engine = chosen_engine();
    if (!fits_memory(engine)) {
        log_warn(PIPELINE_LOG,
                 "[Pipeline] ASR vocal separation skipped: RoFormer peak does not fit the available "
                 "commit");
        return {};
    }
    auto progress = [&](int percent, std::string_view) { context.report(percent * share / 100); };
    Result<> separated = separate(engine, input, stems, progress, context);
    if (separated) {
        log_info(PIPELINE_LOG, "[Pipeline] ASR vocal separation done: {}", stems.vocals);
        return {};
    }
    if (context.stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    log_warn(PIPELINE_LOG, "[Pipeline] ASR vocal separation failed ({}), falling back to original audio",
             separated.error());
    discard_partial_stems(stems); // the run goes on without them
    return {};
}
