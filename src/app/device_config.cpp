#include "app/device_config.h"

#include <algorithm>
#include <thread>

#include "base/files.h"
#include "base/log.h"
#include "diagnostics/program_facts.h"
#include "models/onnx_util.h"
#include "settings/config.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::config";

constexpr const char* COPIED_SETTINGS[] = {
    "app_accent",          "app_font",      "app_theme",  "current_user", "custom_vocal_samples", "error_dir",
    "feedback_dir",        "log_dir",       "models_dir", "system_roles", "translations_dir",     "tts_model",
    "video_download_path", "whisper_model",
};

bool probe_cuda()
{
    Result<> usable = check_cuda();
    if (!usable)
        log_info(LOG, "[DeviceConfig] No graphics card in use: {}", usable.error());
    return usable.has_value();
}

}

bool cuda_in_use()
{
    static const bool in_use = probe_cuda();
    return in_use;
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
             cuda_in_use() ? "CUDA available → GPU mode" : "CUDA not available → CPU mode (slower)");
    log_info(LOG, "[DeviceConfig] Whisper optimal thread count: {} (logical cores: {})", threads, processors);
    Json bridge = {
        {"backend_url", get_backend_url()},
        {"compute_type", cuda_in_use() ? "auto" : "int8"},
        {"device", cuda_in_use() ? "cuda" : "cpu"},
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
    set_compute_device(cuda_in_use() ? "NVIDIA graphics card" : "Processor");
    fs::path file = app_data_dir() / "config/bridge.json";
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (Result<> written = write_file_atomic(file, pretty_json_text(config_bridge())); !written)
        log_warn(LOG, "[Config] Failed to write config bridge: {}", written.error());
    else
        log_info(LOG, "[Config] Wrote config bridge: {}", file.string());
}
