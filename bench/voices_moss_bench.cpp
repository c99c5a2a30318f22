// Speech with the MOSS engine against a bare loop over the runtime: the same graphs, threads and number of
// runs, but no choices. The model works as long as the real one and speaks a tone.
#include <fmt/format.h>

#include "bare_graph.h"
#include "base/files.h"
#include "base/process.h"
#include "voices/moss/moss.h"

namespace {

constexpr int CODEBOOKS = 16, FRAME_SAMPLES = 3840;

struct BareModel {
    explicit BareModel(const fs::path& folder)
        : prefill(folder / "moss_tts_prefill.onnx"), decode_step(folder / "moss_tts_decode_step.onnx"),
          local_step(folder / "moss_tts_local_cached_step.onnx"),
          codec(folder / "../MOSS-Audio-Tokenizer-Nano-ONNX/moss_audio_tokenizer_decode_full.onnx")
    {}
    void speak(int rows, int frames)
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<std::int32_t>({1, rows, 1 + CODEBOOKS}));
        inputs.push_back(zeros<std::int32_t>({1, rows}));
        std::vector<Ort::Value> state = prefill.run(inputs);
        for (int frame = 0; frame < frames; frame++) {
            decode_locally();
            std::vector<Ort::Value> step;
            step.push_back(zeros<std::int32_t>({1, 1, 1 + CODEBOOKS}));
            step.push_back(zeros<std::int32_t>({1}));
            std::move(state.begin() + 1, state.end(), std::back_inserter(step));
            state = decode_step.run(step);
        }
        decode_locally(); // the end token
        inputs.clear();
        inputs.push_back(zeros<std::int32_t>({1, frames, CODEBOOKS}));
        inputs.push_back(zeros<std::int32_t>({1}));
        codec.run(inputs);
    }
    void decode_locally()
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<float>({1, 2}));
        for (int number = 0; number < 5; number++)
            inputs.push_back(zeros<std::int32_t>({1}));
        for (int cache = 0; cache < 2; cache++)
            inputs.push_back(zeros<float>({1, 0, 1, 4}));
        for (int step = 0; step <= CODEBOOKS; step++) {
            std::vector<Ort::Value> outputs = local_step.run(inputs);
            std::move(outputs.end() - 2, outputs.end(), inputs.end() - 2);
        }
    }
    BareGraph prefill, decode_step, local_step, codec;
};

}

int main()
{
    const fs::path folder = fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid());
    StagingGuard removed_at_the_end(folder);
    ProcessResult made =
        run_process({.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/voices/make_moss_model.py",
                                   folder, "768"}})
            .value();
    if (made.exit_code != 0)
        return 1;
    const fs::path model_folder = folder / "MOSS-TTS-Nano-100M-ONNX";
    auto model = MOSS_ENGINE.rules.load(model_folder, {}).value();
    auto voice = model->clone_voice({}, "en", {}).value();
    BareModel bare(model_folder);

    const SpeechTask task{.text = "The train leaves the station at ten in the morning.", .seconds = 3};
    const auto frames = static_cast<int>(voice->speak(task, {})->samples.size() / FRAME_SAMPLES);
    double ours = 1e9, reference = 1e9;
    for (int round = 0; round < 7; round++) {
        ours = std::min(ours, seconds_for([&] { (void)voice->speak(task, {}).value(); }));
        reference = std::min(reference, seconds_for([&] { bare.speak(frames + 10, frames); }));
    }
    fmt::print("engine {:.1f} frames a second, bare loop {:.1f}: {:.3f} times the time\n", frames / ours,
               frames / reference, ours / reference);
}
