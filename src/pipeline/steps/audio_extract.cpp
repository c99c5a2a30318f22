#include "media/audio.h"
#include "pipeline/steps/steps.h"
#include "projects/project_facts.h"

Result<> extract_audio_step(const StepContext& context)
{
    return extract_audio_wav(
        context.video, voice_dir(context.project_dir) / "original.wav",
        [&](int percent, std::string_view) { context.report(percent); }, context.stop);
}
