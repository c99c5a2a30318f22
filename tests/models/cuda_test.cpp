#include <doctest/doctest.h>

#include "base/files.h"
#include "base/process.h"
#include "models/native_lib_setup.h"
#include "support/temporary_folder.h"

namespace {

const fs::path RUNTIME = "third_party/com.github.asus4.onnxruntime/Plugins/Linux/x64/libonnxruntime.so";
const fs::path PROVIDER = "third_party/com.github.asus4.onnxruntime.linux-x64-gpu/Plugins/Linux/x64/"
                          "libonnxruntime_providers_cuda.so";

// A machine whose driver and CUDA libraries do nothing.
struct Fixture {
    Fixture()
    {
        fs::create_directories((folder / RUNTIME).parent_path());
        fs::create_directories((folder / PROVIDER).parent_path());
        build(folder / "libcuda.so.1", "");
        for (const NativeLibrary& library : cuda_runtime_libraries())
            build(folder / library.file, "");
    }

    void build(const fs::path& library, const std::string& code)
    {
        REQUIRE(write_file(folder / "library.c", code));
        auto built = run_process(
            {.arguments = {"cc", "-shared", "-fPIC", "-o", library.string(),
                           "-Wl,-soname," + library.filename().string(), (folder / "library.c").string()}});
        REQUIRE(built);
        REQUIRE(built->exit_code == 0);
    }

    // What the program logs; a session always comes about.
    std::string open_session()
    {
        auto ran = run_process(
            {.arguments = {CUDA_PROGRAM, THIRD_PARTY "/ocr-models/assets/ch_PP-OCRv4_det_infer.onnx"},
             .environment = {{"HOME", folder.path().string()},
                             {"LUMASTRA_BASE_DIR", folder.path().string()},
                             {"LD_LIBRARY_PATH", folder.path().string()}},
             .output = ChildStream::Pipe});
        REQUIRE(ran);
        CHECK(ran->output.ends_with("session\n"));
        return ran->output;
    }

    TemporaryFolder folder;
};

}

TEST_CASE_FIXTURE(Fixture, "Whatever a graphics card lacks, the model runs, and the log says why")
{
    CHECK(open_session().contains("the runtime for NVIDIA cards is not installed"));

    fs::copy_file(THIRD_PARTY "/sherpa-onnx-linux-x64/libonnxruntime.so", folder / RUNTIME);
    CHECK(open_session().contains("Failed to enable CUDA EP: "));
    build(folder / PROVIDER,
          "void *CreateEpFactories(const char *name, const void *api, const void *log, void **factories,\n"
          "                        unsigned long most, unsigned long *count) { *count = 0; return 0; }\n"
          "void *ReleaseEpFactory(void *factory) { return 0; }\n");
    const std::string without_card = open_session();
    CHECK(without_card.contains("[CUDA] Preloaded libcudnn.so.9 of the system"));
    CHECK(without_card.contains("Failed to enable CUDA EP: it finds no NVIDIA card. Falling back to CPU."));

    REQUIRE(write_file(folder / RUNTIME, "damaged"));
    CHECK(open_session().contains("The runtime for NVIDIA cards does not load: "));
    REQUIRE(write_file(folder / "libcudart.so.13", ""));
    CHECK(open_session().contains("CUDA 13 runtime still downloading (missing libraries in ~/lumastra/lib)"));
    REQUIRE(write_file(folder / "libcuda.so.1", ""));
    CHECK(open_session().contains("No NVIDIA CUDA driver; loading ch_PP-OCRv4_det_infer.onnx with CPU."));
}
