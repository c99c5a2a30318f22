#include "models/native_lib_setup.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <ranges>

#include <dlfcn.h>
#include <fmt/ranges.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "models/s3_model_downloader.h"

namespace {

constexpr const char* SETUP_LOG = "lumastra_lib::services::native_lib_setup";
constexpr const char* LOAD_LOG = "lumastra_lib::services::onnx_util";

constexpr const char* DRIVER = "libcuda.so.1";

// The object storage keeps them under these names. A deployment that offers them enters their sums here.
constexpr NativeLibrary CUDA_RUNTIME[] = {
    {"libcudart.so.13", ""},
    {"libcublasLt.so.13", ""},
    {"libcublas.so.13", ""},
    {"libcurand.so.10", ""},
    {"libnvrtc-builtins.so.13.1", ""},
    {"libnvrtc.so.13", ""},
    {"libcudnn.so.9", ""},
    {"libcudnn_graph.so.9", ""},
    {"libcudnn_ops.so.9", ""},
    {"libcudnn_heuristic.so.9", ""},
    {"libcudnn_adv.so.9", ""},
    {"libcudnn_cnn.so.9", ""},
    {"libcudnn_engines_precompiled.so.9", ""},
    {"libcudnn_engines_runtime_compiled.so.9", ""},
};

// The system's libnvrtc brings builtins of its own version along.
bool system_has(std::string_view library)
{
    return load_library(library.starts_with("libnvrtc-builtins") ? "libnvrtc.so.13" : library).has_value();
}

bool is_file(const fs::path& path)
{
    std::error_code ignored;
    return fs::is_regular_file(path, ignored);
}

Result<> check_sum(const fs::path& file, const NativeLibrary& library)
{
    if (library.sha256.empty())
        return failure("its SHA-256 sum is not known to the program");
    if (TRY(sha256_of_file(file)) == library.sha256)
        return {};
    std::error_code ignored;
    fs::remove(file, ignored); // so that the next start fetches it anew
    return failure("its SHA-256 sum is not the one known to the program, so it was removed");
}

bool probe_cuda_driver()
{
    Result<void*> driver = load_library(DRIVER);
    if (!driver) {
        log_info(
            SETUP_LOG,
            "[NativeLib] No NVIDIA CUDA driver ({} not loadable: {}). CUDA runtime download skipped; ONNX "
            "will use CPU.",
            DRIVER, driver.error());
        return false;
    }
    log_info(SETUP_LOG, "[NativeLib] NVIDIA CUDA driver detected ({})", DRIVER);
    ::dlclose(*driver);
    return true;
}

Result<> fetch_library(const S3Client& client, const fs::path& folder, const NativeLibrary& library,
                       const std::stop_token& stop)
{
    if (library.sha256.empty())
        return failure("no SHA-256 sum is known for it");
    StagingGuard staged(folder / fmt::format("{}.tmp", library.file));
    if (!s3_download_model(client, fmt::format("native/cuda/{}", library.file),
                           {.file = staged.path(), .attempts = 2, .stop = stop}))
        return failure("it did not arrive");
    TRY(check_sum(staged.path(), library));
    return rename_into_place(staged.path(), folder / library.file);
}

}

std::span<const NativeLibrary> cuda_runtime_libraries()
{
    return CUDA_RUNTIME;
}

bool cuda_driver_available()
{
    static const bool available = probe_cuda_driver();
    return available;
}

std::optional<fs::path> cuda_lib_dir()
{
    std::optional<fs::path> home = home_folder();
    std::error_code ignored;
    if (!home || !fs::is_directory(*home / "lumastra/lib", ignored))
        return {};
    return *home / "lumastra/lib";
}

std::vector<std::string_view> missing_cuda_libraries(const std::optional<fs::path>& folder,
                                                     std::span<const NativeLibrary> libraries)
{
    std::vector<std::string_view> missing;
    for (const NativeLibrary& library : libraries)
        if (!(folder && is_file(*folder / library.file)) && !system_has(library.file))
            missing.push_back(library.file);
    return missing;
}

Result<void*> load_library(const fs::path& library)
{
    // Global, because the runtime finds these libraries among those already loaded.
    if (void* handle = ::dlopen(library.c_str(), RTLD_NOW | RTLD_GLOBAL))
        return handle;
    return failure("{}", ::dlerror());
}

void preload_cuda_libraries(const std::optional<fs::path>& folder, std::span<const NativeLibrary> libraries)
{
    static std::atomic<bool> complete = false;
    if (complete)
        return;
    bool all_loaded = true;
    for (const NativeLibrary& library : libraries) {
        if (system_has(library.file)) {
            log_info(LOAD_LOG, "[CUDA] Preloaded {} of the system", library.file);
            continue;
        }
        fs::path path = folder.value_or("") / library.file;
        if (!is_file(path)) {
            log_debug(LOAD_LOG, "[CUDA] {} not present in {}, skipping", library.file,
                      folder ? folder->string() : "~/lumastra/lib");
            all_loaded = false;
            continue;
        }
        Result<> trusted = check_sum(path, library);
        Result<void*> loaded = trusted ? load_library(path) : std::unexpected(trusted.error());
        if (loaded) {
            log_info(LOAD_LOG, "[CUDA] Preloaded {}", library.file);
        } else {
            log_warn(LOAD_LOG, "[CUDA] Failed to preload {}: {}", library.file, loaded.error());
            all_loaded = false;
        }
    }
    if (all_loaded)
        complete = true;
}

void setup_cuda_runtime(std::stop_token stop)
{
    std::optional<fs::path> home = home_folder();
    if (!home) {
        log_warn(SETUP_LOG, "[NativeLib] Cannot determine home directory, skipping CUDA runtime setup");
        return;
    }
    fs::path folder = *home / "lumastra/lib";
    if (!cuda_driver_available()) {
        log_info(SETUP_LOG, "[NativeLib] No NVIDIA CUDA driver; skipping CUDA runtime download.");
        return;
    }
    if (missing_cuda_libraries(folder).empty()) {
        log_info(SETUP_LOG, "[NativeLib] CUDA 13 / cuDNN 9 runtime already present in {} or in the system",
                 folder.string());
        return;
    }
    fetch_cuda_libraries(shared_s3_client(), folder, CUDA_RUNTIME, stop);
}

void fetch_cuda_libraries(const S3Client& client, const fs::path& folder,
                          std::span<const NativeLibrary> libraries, std::stop_token stop)
{
    std::vector<NativeLibrary> missing;
    std::ranges::copy_if(libraries, std::back_inserter(missing), [&](const NativeLibrary& library) {
        return !missing_cuda_libraries(folder, {&library, 1}).empty();
    });
    auto names = missing | std::views::transform(&NativeLibrary::file);
    log_info(SETUP_LOG, "[NativeLib] CUDA runtime incomplete (missing {}); attempting download from S3...",
             fmt::join(names, ", "));
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) {
        log_error(SETUP_LOG, "[NativeLib] Failed to create directory {}: {}", folder.string(),
                  error.message());
        return;
    }
    for (const NativeLibrary& library : missing) {
        if (stop.stop_requested())
            return;
        if (Result<> fetched = fetch_library(client, folder, library, stop))
            log_info(SETUP_LOG, "[NativeLib] Downloaded CUDA runtime {}", library.file);
        else
            log_warn(
                SETUP_LOG,
                "[NativeLib] Failed to download {} from S3. CUDA EP will be unavailable; ONNX falls back to "
                "CPU. ({})",
                library.file, fetched.error());
    }
}
