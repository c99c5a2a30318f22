#include "base/files.h"
#include "base/log.h"
#include "media/audio.h"
#include "pipeline/steps/steps.h"
#include "projects/project_facts.h"

Result<> extract_audio_step(const StepContext& context)
{
    return extract_audio_wav(
        context.video, voice_dir(context.project_dir) / "original.wav",
        [&](int percent, std::string_view) { context.report(percent); }, context.stop);
}

Result<fs::path> find_sound(const StepContext& context, std::initializer_list<std::string_view> names)
{
    for (std::string_view name : names)
        if (fs::path sound = resolve_with_legacy_path(context.project_dir, voice_dir, name);
            path_exists(sound))
            return sound;
    const fs::path sound = voice_dir(context.project_dir) / "original.wav";
    log_warn("lumastra_lib::pipeline", "[Pipeline] The film's sound is gone and is extracted anew: {}",
             sound);
    context.show_message("pipeline.audio_extract.running");
    TRY(extract_audio_wav(context.video, sound, {}, context.stop));
    return sound;
}
