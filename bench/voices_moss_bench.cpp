// Speech with the MOSS engine against a bare loop over the runtime: the same graphs, threads and number of
// runs, but no choices. The model works as long as the real one and speaks a tone.
#include <algorithm>
#include <chrono>
#include <functional>

#include <fmt/format.h>
#include <onnxruntime_cxx_api.h>

#include "base/files.h"
#include "base/process.h"
#include "voices/moss/moss.h"

using namespace std::chrono_literals;

namespace {

constexpr int CODEBOOKS = 16, FRAME_SAMPLES = 3840;

double seconds_for(const std::function<void()>& work)
{
    auto start = std::chrono::steady_clock::now();
    work();
    return (std::chrono::steady_clock::now() - start) / 1.0s;
}

class BareGraph
{
public:
    explicit BareGraph(const fs::path& file)
    {
        static Ort::Env environment;
        Ort::SessionOptions options;
        options.SetIntraOpNumThreads(4);
        options.SetInterOpNumThreads(2);
        m_session = Ort::Session(environment, file.c_str(), options);
        Ort::AllocatorWithDefaultOptions allocator;
        for (std::size_t i = 0; i < m_session.GetInputCount(); i++)
            m_inputs.emplace_back(m_session.GetInputNameAllocated(i, allocator).get());
        for (std::size_t i = 0; i < m_session.GetOutputCount(); i++)
            m_outputs.emplace_back(m_session.GetOutputNameAllocated(i, allocator).get());
    }
    std::vector<Ort::Value> run(const std::vector<Ort::Value>& inputs)
    {
        std::vector<const char*> input_names, output_names;
        for (const std::string& name : m_inputs)
            input_names.push_back(name.c_str());
        for (const std::string& name : m_outputs)
            output_names.push_back(name.c_str());
        return m_session.Run({}, input_names.data(), inputs.data(), inputs.size(), output_names.data(),
                             output_names.size());
    }

private:
    Ort::Session m_session{nullptr};
    std::vector<std::string> m_inputs, m_outputs;
};

template <class T>
Ort::Value zeros(std::vector<std::int64_t> shape)
{
    Ort::AllocatorWithDefaultOptions allocator;
    Ort::Value value = Ort::Value::CreateTensor<T>(allocator, shape.data(), shape.size());
    std::fill_n(value.GetTensorMutableData<T>(), value.GetTensorTypeAndShapeInfo().GetElementCount(), T{});
    return value;
}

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
    auto model = MOSS_ENGINE.rules.load(model_folder).value();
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
