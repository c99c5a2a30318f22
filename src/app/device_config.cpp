#include "app/device_config.h"

#include <algorithm>
#include <thread>

#include "base/files.h"
#include "base/log.h"
#include "models/native_lib_setup.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::config";

constexpr const char* COPIED_SETTINGS[] = {
    "app_accent",          "app_font",      "app_theme",  "current_user", "custom_vocal_samples", "error_dir",
    "feedback_dir",        "log_dir",       "models_dir", "system_roles", "translations_dir",     "tts_model",
    "video_download_path", "whisper_model",
};

bool probe_cublas()
{
    if (!cuda_driver_available())
        return false;
    preload_cuda_libraries(cuda_lib_dir());
    for (const char* library : {"libcublas.so.13", "libcublas.so.12"}) {
        Result<void*> loaded = load_library(library);
        if (loaded)
            return true;
        log_debug(LOG, "[DeviceConfig] {} load failed: {}", library, loaded.error());
    }
    return false;
}

}

bool cublas_available()
{
    static const bool available = probe_cublas();
    return available;
}

unsigned optimal_whisper_threads(unsigned logical_processors)
{
    unsigned half = std::max(2U, logical_processors / 2);
    return std::clamp(2 * half / 3, 2U, 4U);
}

Json config_bridge()
{
    unsigned processors = std::thread::hardware_concurrency();
    unsigned threads = optimal_whisper_threads(processors ? processors : 4);
    log_info(LOG, "[DeviceConfig] {}",
             cublas_available() ? "cuBLAS available → GPU mode" : "CUDA not available → CPU mode (slower)");
    log_info(LOG, "[DeviceConfig] Whisper optimal thread count: {} (logical cores: {})", threads, processors);
    Json bridge = {
        {"backend_url", get_backend_url()},
        {"compute_type", cublas_available() ? "auto" : "int8"},
        {"device", cublas_available() ? "cuda" : "cpu"},
        {"optimal_whisper_threads", threads},
        {"project_storage_path", user_project_storage_path().string()},
        {"voice_clone_mode", read_json_as<std::int64_t>(get_config_value("voice_clone_mode")).value_or(0)},
    };
    for (const char* key : COPIED_SETTINGS)
        bridge[key] = get_config_string(key);
    return bridge;
}

void write_config_bridge()
{
    fs::path file = app_data_dir() / "config/bridge.json";
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (Result<> written = write_file_atomic(file, pretty_json_text(config_bridge())); !written)
        log_warn(LOG, "[Config] Failed to write config bridge: {}", written.error());
    else
        log_info(LOG, "[Config] Wrote config bridge: {}", file.string());
}
