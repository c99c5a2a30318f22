// A separation against the same windows run through the inference runtime alone, and the memory that it takes
// for ten minutes and for three hours of sound.
#include <algorithm>
#include <chrono>
#include <functional>

#include <onnxruntime_cxx_api.h>

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
#include "media/wav.h"
#include "separation/separation.h"

using namespace std::chrono_literals;

namespace {

constexpr std::int64_t WINDOW = 176400, HOP = 110250;

struct Folder {
    StagingGuard removed_at_the_end{fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid())};
    fs::path path = removed_at_the_end.path();
    fs::path model = path / "roformer_models_4s/melband_roformer_vocals_int8_4s.onnx";
    fs::path input = path / "original.wav";

    void make_model(int work) const
    {
        (void)run_process(
            {.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/separation/make_separation_models.py",
                           path, "center", std::to_string(work)}});
    }
    void make_silence(std::uint64_t frames) const // without filling the disk
    {
        std::string header =
            wav_header({.channels = 2, .sample_rate = 44100}, static_cast<std::uint32_t>(frames * 4));
        write_file(input, header).value();
        fs::resize_file(input, header.size() + frames * 4);
    }
    void separate() const
    {
        separate_roformer(input, {path / "vocals.wav", path / "background.wav"}, model, [](int, auto) {}, {})
            .value();
    }
};

void run_windows(const fs::path& model, int count)
{
    Ort::Env environment;
    Ort::SessionOptions options;
    options.SetIntraOpNumThreads(4);
    options.DisableCpuMemArena();
    Ort::Session session(environment, model.c_str(), options);
    auto memory = Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault);
    std::vector<float> sound(2 * WINDOW);
    const std::int64_t shape[] = {1, 2, WINDOW};
    const char *input = "sound", *output = "sources";
    for (int window = 0; window < count; window++) {
        auto value = Ort::Value::CreateTensor<float>(memory, sound.data(), sound.size(), shape, 3);
        (void)session.Run({}, &input, &value, 1, &output, 1);
    }
}

}

int main()
{
    Folder folder;
    folder.make_model(5);
    constexpr int WINDOWS = 4;
    folder.make_silence((WINDOWS - 1) * HOP + WINDOW);
    double ours = 1e9, reference = 1e9;
    for (int turn = 0; turn < 15; turn++) {
        ours = std::min(ours, seconds_for([&] { folder.separate(); }));
        reference = std::min(reference, seconds_for([&] { run_windows(folder.model, WINDOWS); }));
    }
    fmt::print("{} windows: {:.2f} s, the runtime alone {:.2f} s: {:.3f} times\n", WINDOWS, ours, reference,
               ours / reference);

    folder.make_model(0);
    for (int minutes : {10, 180}) {
        folder.make_silence(minutes * 60ull * 44100);
        double megabytes = 0;
        double seconds = seconds_for([&] { megabytes = peak_megabytes([&] { folder.separate(); }); });
        fmt::print("{} minutes of sound: at most {:.0f} MB, {:.1f} s beside the model's work\n", minutes,
                   megabytes, seconds);
    }
}
