// How a model's download gets on: the "model-progress" events of the pages.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/json.h"

struct ModelProgress {
    std::string model; // its id
    std::string label; // its description
    std::string source;
    std::string state; // "start", "file_start", "progress", "done", "failed"
    std::string file;
    std::uint64_t file_index = 0; // from 1
    std::uint64_t file_count = 0;
    std::uint64_t received = 0; // bytes of this file; a total of 0 is unknown
    std::uint64_t total = 0;
    std::uint64_t model_received = 0; // bytes of all files of this download
    std::uint64_t model_total = 0;
};
JsonRecord to_json(const ModelProgress& progress);

// When a download last showed life, in milliseconds since 1970; 0: none is under way. Quitting asks first
// while it does.
extern std::atomic<std::uint64_t> LAST_MODEL_DOWNLOAD_MS;

// Stamps LAST_MODEL_DOWNLOAD_MS and emits the event.
void report_model_progress(const ModelProgress& progress);
