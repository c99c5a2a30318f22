// The libraries with which the inference runtime uses an NVIDIA card: found, fetched, checked, loaded.
//
// They are code from outside, so none is kept or loaded without the SHA-256 sum that the program knows for
// it.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "net/object_storage.h"

struct NativeLibrary {
    std::string_view file;
    std::string_view sha256; // hexadecimal; empty: not known, so neither fetched nor loaded
};

// In the order in which they are fetched and loaded.
std::span<const NativeLibrary> cuda_runtime_libraries();

// Whether the machine has an NVIDIA driver; looked up once.
bool cuda_driver_available();

// <home>/lumastra/lib, when that is a folder.
std::optional<std::filesystem::path> cuda_lib_dir();

// What neither the folder nor the system has.
std::vector<std::string_view>
missing_cuda_libraries(const std::optional<std::filesystem::path>& folder,
                       std::span<const NativeLibrary> libraries = cuda_runtime_libraries());

// Loads the system's own libraries and, where it has none, the folder's; keeps them loaded. Only logs.
void preload_cuda_libraries(const std::optional<std::filesystem::path>& folder,
                            std::span<const NativeLibrary> libraries = cuda_runtime_libraries());

// A library by its path, or by its bare name where the system finds it. The handle is dlopen's.
Result<void*> load_library(const std::filesystem::path& library);

// Fetches what is missing of the runtime where there is a driver. For a background task; only logs.
void setup_cuda_runtime(std::stop_token stop = {});

// The fetching itself: what fails its check or does not arrive leaves no file.
void fetch_cuda_libraries(const S3Client& client, const std::filesystem::path& folder,
                          std::span<const NativeLibrary> libraries, std::stop_token stop = {});
