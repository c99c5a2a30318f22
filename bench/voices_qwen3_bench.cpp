// Speech with the Qwen3 engine against a bare loop over the runtime: the same graphs, threads and number of
// runs, but no choices. The model has layers half as wide as the real one's and speaks a tone.
#include <fmt/format.h>

#include "bare_graph.h"
#include "base/files.h"
#include "base/process.h"
#include "voices/qwen3/qwen3.h"

namespace {

constexpr int GROUPS = 16, CACHES = 56, FRAME_SAMPLES = 1920, DECODER_FRAMES = 25, LEAD_IN = 10;

struct BareModel {
    explicit BareModel(const fs::path& folder)
        : text_embed(folder / "text_embed.onnx"), talker(folder / "talker_cache.onnx"),
          predictor(folder / "code_predictor.onnx"), decoder(folder / "tok_decoder.onnx")
    {}
    std::vector<Ort::Value> read(int rows, int length, std::vector<Ort::Value> caches)
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<Ort::Float16_t>({1, rows, 2}));
        inputs.push_back(zeros<std::int64_t>({3, 1, rows}));
        inputs.push_back(zeros<std::int64_t>({1, length}));
        std::ranges::move(caches, std::back_inserter(inputs));
        std::vector<Ort::Value> outputs = talker.run(inputs);
        outputs.erase(outputs.begin(), outputs.begin() + 2);
        return outputs;
    }
    void run_with_numbers(BareGraph& graph, std::vector<std::int64_t> shape)
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<std::int64_t>(std::move(shape)));
        graph.run(inputs);
    }
    void speak(int letters, int frames)
    {
        constexpr int PROMPT = 10;
        run_with_numbers(text_embed, {1, letters});
        run_with_numbers(text_embed, {1, 3});
        std::vector<Ort::Value> caches;
        for (int cache = 0; cache < CACHES; cache++)
            caches.push_back(zeros<Ort::Float16_t>({1, 8, 0, 2}));
        caches = read(PROMPT, PROMPT, std::move(caches));
        for (int frame = 0; frame < frames; frame++) {
            std::vector<Ort::Value> inputs;
            inputs.push_back(zeros<Ort::Float16_t>({1, 2}));
            inputs.push_back(zeros<std::int64_t>({1, GROUPS}));
            for (int group = 1; group < GROUPS; group++)
                predictor.run(inputs);
            caches = read(1, PROMPT + frame + 1, std::move(caches));
        }
        for (int frame = 0; frame == 0 || frame + LEAD_IN < frames; frame += DECODER_FRAMES - LEAD_IN)
            run_with_numbers(decoder, {1, DECODER_FRAMES, GROUPS});
    }
    BareGraph text_embed, talker, predictor, decoder;
};

}

int main()
{
    const fs::path folder = fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid());
    StagingGuard removed_at_the_end(folder);
    ProcessResult made =
        run_process({.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/voices/make_qwen3_model.py",
                                   folder, "cpu_int4", "512"}})
            .value();
    if (made.exit_code != 0)
        return 1;
    const fs::path model_folder = folder / "Qwen3-TTS-ONNX";
    const fs::path voice_file = folder / "voice.wav";
    run_process({.arguments = {"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "sine=300:d=2", voice_file}})
        .value();
    auto model = QWEN3_ENGINE.rules.load(model_folder, {}).value();
    auto voice = model->clone_voice(voice_file, "en", {}).value();
    BareModel bare(model_folder / "cpu_int4");

    const SpeechTask task{.text = "The train leaves at ten.", .seconds = 3};
    const auto frames = static_cast<int>(voice->speak(task, {})->samples.size() / FRAME_SAMPLES);
    double ours = 1e9, reference = 1e9;
    for (int round = 0; round < 7; round++) {
        ours = std::min(ours, seconds_for([&] { (void)voice->speak(task, {}).value(); }));
        reference = std::min(reference, seconds_for([&] { bare.speak(frames + 3, frames); }));
    }
    fmt::print("engine {:.1f} frames a second, bare loop {:.1f}: {:.3f} times the time\n", frames / ours,
               frames / reference, ours / reference);
}
