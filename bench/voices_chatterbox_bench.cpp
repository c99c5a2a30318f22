// Speech with the Chatterbox engine against a bare loop over the runtime: the same graphs, threads and number
// of runs, but no choices. The model has layers half as wide as the real one's and speaks a tone.
#include <fmt/format.h>

#include "bare_graph.h"
#include "base/files.h"
#include "base/process.h"
#include "voices/chatterbox/chatterbox.h"

namespace {

constexpr int CACHES = 60, TOKEN_SAMPLES = 960, VOICE_ROWS = 4;

struct BareModel {
    explicit BareModel(const fs::path& folder)
        : embed_tokens(folder / "embed_tokens.onnx"), language_model(folder / "language_model_q4f16.onnx"),
          decoder(folder / "conditional_decoder.onnx")
    {}
    void embed(int ids)
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<std::int64_t>({1, ids}));
        inputs.push_back(zeros<std::int64_t>({1, ids}));
        inputs.push_back(zeros<float>({1}));
        embed_tokens.run(inputs);
    }
    std::vector<Ort::Value> read(int rows, int length, std::vector<Ort::Value> caches)
    {
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<Ort::Float16_t>({1, rows, 1}));
        inputs.push_back(zeros<std::int64_t>({1, length}));
        std::ranges::move(caches, std::back_inserter(inputs));
        std::vector<Ort::Value> outputs = language_model.run(inputs);
        outputs.erase(outputs.begin());
        return outputs;
    }
    void speak(int text_ids, int tokens)
    {
        std::vector<Ort::Value> caches;
        for (int cache = 0; cache < CACHES; cache++)
            caches.push_back(zeros<Ort::Float16_t>({1, 16, 0, 64}));
        const int prompt = VOICE_ROWS + text_ids;
        embed(text_ids);
        caches = read(prompt, prompt, std::move(caches));
        for (int token = 1; token <= tokens; token++) {
            embed(1);
            caches = read(1, prompt + token, std::move(caches));
        }
        std::vector<Ort::Value> inputs;
        inputs.push_back(zeros<std::int64_t>({1, tokens}));
        std::fill_n(inputs.front().GetTensorMutableData<std::int64_t>(), tokens, 3000);
        inputs.push_back(zeros<float>({1, 1}));
        inputs.push_back(zeros<float>({1, 5, 80}));
        decoder.run(inputs);
    }
    BareGraph embed_tokens, language_model, decoder;
};

}

int main()
{
    const fs::path folder = fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid());
    StagingGuard removed_at_the_end(folder);
    ProcessResult made =
        run_process({.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/voices/make_chatterbox_model.py",
                                   folder, "q4f16", "512"}})
            .value();
    if (made.exit_code != 0)
        return 1;
    const fs::path model_folder = folder / "Chatterbox-Multilingual-ONNX";
    const fs::path voice_file = folder / "voice.wav";
    run_process({.arguments = {"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "sine=300:d=2", voice_file}})
        .value();
    auto model = CHATTERBOX_ENGINE.rules.load(model_folder, {}).value();
    auto voice = model->clone_voice(voice_file, "en", {}).value();
    BareModel bare(model_folder / "onnx");

    const SpeechTask task{.text = "The train leaves at ten.", .seconds = 3};
    const auto text_ids = static_cast<int>(model->count_tokens(task.text).value());
    const auto tokens = static_cast<int>(voice->speak(task, {})->samples.size() / TOKEN_SAMPLES);
    double ours = 1e9, reference = 1e9;
    for (int round = 0; round < 7; round++) {
        ours = std::min(ours, seconds_for([&] { (void)voice->speak(task, {}).value(); }));
        reference = std::min(reference, seconds_for([&] { bare.speak(text_ids, tokens); }));
    }
    fmt::print("engine {:.1f} tokens a second, bare loop {:.1f}: {:.3f} times the time\n", tokens / ours,
               tokens / reference, ours / reference);
}
