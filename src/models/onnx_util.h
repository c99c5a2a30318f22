// Opens model files: on the CPU, or on an NVIDIA card where there is one.
#pragma once

#include <filesystem>
#include <memory>
#include <stop_token>
#include <string_view>

#include "models/inference.h"

enum class Arena { Off, On }; // On keeps the memory of a run for the next one
enum class GraphOptimization { None, All };
// What threads do between two operators. Spinning is quicker on an idle machine; beside other busy programs
// it takes the time from them that it waits for.
enum class Waiting { Spin, Sleep };
// Packed weights make a run up to a tenth faster. Unpacked ones are read where they lie, and shared with
// every session that has the same file of weights.
enum class Weights { Packed, InTheirFile };

// A file that does not load fails with ErrorKind::UnusableModel: call these within with_model().
//
// `label` is the engine's short name in the log; `threads` work inside one operator. A stopped token ends the
// loading (ErrorKind::Cancelled).
Result<std::unique_ptr<InferenceSession>>
create_cpu_session(const std::filesystem::path& model, int threads, std::string_view label, Arena arena,
                   std::stop_token stop = {}, GraphOptimization level = GraphOptimization::All,
                   Waiting waiting = Waiting::Spin, Weights weights = Weights::Packed);

// Uses the CPU, after one line in the log that says why, when the card cannot be used.
Result<std::unique_ptr<InferenceSession>>
create_cuda_session(const std::filesystem::path& model, int threads, std::string_view label,
                    std::stop_token stop = {}, Arena arena = Arena::Off, Waiting waiting = Waiting::Spin);

// Whether models can run on the card; else the reason why not. Loads the card's libraries.
Result<> check_cuda();

// With the settings that all local voices share.
Result<std::unique_ptr<InferenceSession>>
load_onnx_session_file(const std::filesystem::path& model, std::string_view label, std::stop_token stop = {},
                       GraphOptimization level = GraphOptimization::All, Weights weights = Weights::Packed);

// Whether two paths have the same parts: "a//b/" is "a/b". Tells whether cached sessions fit a folder.
bool same_path(const std::filesystem::path& one, const std::filesystem::path& other);
