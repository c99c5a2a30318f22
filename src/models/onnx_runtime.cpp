#include "models/onnx_runtime.h"

#include <dlfcn.h>

#include "base/files.h"
#include "base/log.h"
#include "models/native_lib_setup.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::onnx_util";
constexpr const char* GPU_RUNTIME = "com.github.asus4.onnxruntime/Plugins/Linux/x64/libonnxruntime.so";
constexpr const char* CUDA_PROVIDER =
    "com.github.asus4.onnxruntime.linux-x64-gpu/Plugins/Linux/x64/libonnxruntime_providers_cuda.so";
constexpr const char* CUDA = "CUDAExecutionProvider";

void log_runtime(void*, OrtLoggingLevel, const char*, const char*, const char*, const char* message)
{
    log_warn(LOG, "[ONNX] {}", message);
}

// Where tools/setup unpacks the runtime for NVIDIA cards, on machines with their driver.
fs::path third_party(const char* file)
{
    return fs::path(get_config_string("base_dir")) / "third_party" / file;
}

const OrtApiBase* base_of_gpu_runtime()
{
    fs::path runtime = third_party(GPU_RUNTIME);
    if (!path_exists(runtime) || !cuda_driver_available())
        return nullptr;
    // Local, so that neither copy finds the other's functions.
    void* library = ::dlopen(runtime.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        log_warn(LOG, "[ONNX] The runtime for NVIDIA cards does not load: {}", ::dlerror());
        return nullptr;
    }
    auto get_base = reinterpret_cast<const OrtApiBase* (*)()>(::dlsym(library, "OrtGetApiBase"));
    return get_base ? get_base() : nullptr;
}

struct Runtime {
    Runtime()
    {
        const OrtApiBase* base = base_of_gpu_runtime();
        knows_cuda = base != nullptr;
        Ort::InitApi((knows_cuda ? base : OrtGetApiBase())->GetApi(ORT_API_VERSION));
        environment = Ort::Env(ORT_LOGGING_LEVEL_ERROR, "lumastra", log_runtime, nullptr);
    }
    bool knows_cuda = false;
    Ort::Env environment{nullptr};
};

Runtime& runtime()
{
    static auto* only = new Runtime;
    return *only;
}

// Functions that the runtime has had since version 1.22 and our headers do not name yet. The place of a
// function in the runtime's table never changes.
struct OrtEpDevice;
enum Place : std::size_t {
    CancelLoading = 293,
    RegisterLibrary = 301,
    GetDevices = 303,
    AppendDevices = 304,
    DeviceName = 312
};

template <class Function>
Function function_at(Place place)
{
    return reinterpret_cast<Function>(reinterpret_cast<void* const*>(&Ort::GetApi())[place]);
}

Result<> register_cuda()
{
    using Register = OrtStatus* (*)(OrtEnv*, const char* name, const ORTCHAR_T* library);
    try {
        Ort::ThrowOnError(function_at<Register>(RegisterLibrary)(runtime().environment, CUDA,
                                                                 third_party(CUDA_PROVIDER).c_str()));
        return {};
    } catch (const Ort::Exception& error) {
        return failure("{}", error.what());
    }
}

std::vector<const OrtEpDevice*> cuda_devices()
{
    using List = OrtStatus* (*)(const OrtEnv*, const OrtEpDevice* const**, std::size_t*);
    using Name = const char* (*)(const OrtEpDevice*);
    const OrtEpDevice* const* all = nullptr;
    std::size_t count = 0;
    Ort::ThrowOnError(function_at<List>(GetDevices)(runtime().environment, &all, &count));
    std::vector<const OrtEpDevice*> found;
    for (const OrtEpDevice* device : std::span(all, count))
        if (std::string_view(function_at<Name>(DeviceName)(device)).contains("CUDA"))
            found.push_back(device);
    return found;
}

}

Ort::Env& onnx_runtime()
{
    return runtime().environment;
}

void cancel_loading(Ort::SessionOptions& options)
{
    using Cancel = OrtStatus* (*)(OrtSessionOptions*, bool);
    Ort::Status ignored(function_at<Cancel>(CancelLoading)(options, true));
}

Result<> use_cuda(Ort::SessionOptions& options)
{
    using Append = OrtStatus* (*)(OrtSessionOptions*, OrtEnv*, const OrtEpDevice* const*, std::size_t,
                                  const char* const* keys, const char* const* values, std::size_t);
    if (!runtime().knows_cuda)
        return failure("the runtime for NVIDIA cards is not installed; ./run fetches it");
    static const Result<> registered = register_cuda();
    TRY(registered);
    try {
        std::vector<const OrtEpDevice*> devices = cuda_devices();
        if (devices.empty())
            return failure("it finds no NVIDIA card");
        Ort::ThrowOnError(function_at<Append>(AppendDevices)(options, runtime().environment, devices.data(),
                                                             1, nullptr, nullptr, 0));
        return {};
    } catch (const Ort::Exception& error) {
        return failure("{}", error.what());
    }
}
