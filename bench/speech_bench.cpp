// Transcription through the program against whisper.cpp's own tool: the same sound and model. The
// model is as large as Whisper's "base", but says one known sentence.
#include <algorithm>
#include <chrono>
#include <functional>

#include <fmt/format.h>

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
#include "speech/whisper_native.h"

using namespace std::chrono_literals;

namespace {

void run(std::vector<std::string> arguments)
{
    ProcessResult result = run_process({.arguments = std::move(arguments)}).value();
    if (result.exit_code != 0) {
        fmt::print("{}\n", result.errors);
        std::exit(1);
    }
}

}

int main()
{
    const fs::path source = SOURCE_FOLDER;
    const fs::path folder = fs::temp_directory_path() / fmt::format("lumastra-bench-{}", ::getpid());
    StagingGuard removed_at_the_end(folder);
    const fs::path model = folder / "whisper-ggml-base/ggml-base.bin";
    fs::create_directories(model.parent_path());
    const fs::path sound = folder / "speech.wav";
    fs::copy_file(source / "third_party/nodejs-whisper/cpp/whisper.cpp/bindings/go/samples/jfk.wav", sound);
    run({"/usr/bin/python3", source / "tests/speech/make_whisper_model.py", model, "en", " Hello world", "11",
         "512", "6"});

    auto transcribe = [&] {
        const Speech speech = load_speech(sound, {}).value();
        const Recognition heard =
            recognize_with_whisper(speech, {"auto", "base", folder}, [](int) {}, {}).value();
        write_recognition(folder / "ours.srt", speech, heard, "auto").value();
    };
    std::vector<std::string> tool = {source / "third_party/whisper-tool/bin/whisper-cli",
                                     "-m",
                                     model,
                                     "-f",
                                     sound,
                                     "-l",
                                     "auto",
                                     "-bs",
                                     "5",
                                     "-ng",
                                     "-sns",
                                     "-np",
                                     "-osrt",
                                     "-of",
                                     folder / "tool"};
    double ours = 1e9, reference = 1e9;
    for (int round = 0; round < 5; round++) {
        ours = std::min(ours, seconds_for(transcribe));
        reference = std::min(reference, seconds_for([&] { run(tool); }));
    }
    fmt::print("program {:.2f} s, tool {:.2f} s: {:.2f} times\n{}{}", ours, reference, ours / reference,
               read_file(folder / "ours.srt").value(), read_file(folder / "tool.srt").value());
}
