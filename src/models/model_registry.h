// The catalogue of neural models, and the calls that make a model complete before anyone loads it:
//
//     auto session = TRY(with_model("htdemucs", stop, [&](const fs::path& folder) {
//         return create_cpu_session(folder / "htdemucs.onnx", 4, "Demucs", Arena::Off);
//     }));
#pragma once

#include <filesystem>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/result.h"

struct ModelFile {
    std::string name; // relative to the model's folder
    // Where the public hub has it; no repository: only the object storage does.
    std::string repository;
    std::string remote_name;
    std::string sha256; // hexadecimal; where it is known, only a file with this sum counts as complete
};

struct ModelSpec {
    std::string id;
    std::string folder;      // "models/<name>": <name> lies in the models folder, wherever that is
    std::string description; // what the user reads while it arrives
    std::vector<ModelFile> files;
};

std::span<const ModelSpec> model_catalogue();
const ModelSpec* find_model(std::string_view id); // null when the catalogue does not know it
Result<const ModelSpec*> known_model(std::string_view id);

std::filesystem::path get_models_dir();
std::filesystem::path model_folder(const ModelSpec& model);

// Fails where files are missing that no source offers: nobody need wait for them, or blame the network.
Result<> expect_model(std::string_view id);

// Waits until every file of the model lies complete in its folder, downloading what is missing, and gives the
// folder. After a failure ("[ERR_MODEL_DOWNLOAD] ...") or a stop (ErrorKind::Cancelled) the next call goes on
// where this one ended. A complete model never waits for another model's download.
Result<std::filesystem::path> ensure_model(std::string_view id, std::stop_token stop = {});
Result<std::filesystem::path> ensure_model(const ModelSpec& model, std::stop_token stop = {});

// For with_model, after a model's files did not load. Succeeds when they have been replaced. Fails with
// `error` where new files would not help: memory was short, their sums are right, or they were fetched anew
// before; and with the reason when they could not be fetched.
Result<> fetch_model_anew(const ModelSpec& model, const ErrorText& error, std::stop_token stop);

// Hands the complete model's folder to `use`. When that fails with ErrorKind::UnusableModel, as the functions
// of onnx_util.h do for a damaged file, the model is fetched anew once and `use` called again. Calls may be
// nested for an engine with several models: an error that comes out of here is nobody else's UnusableModel.
template <class Use>
std::invoke_result_t<Use, const std::filesystem::path&> with_model(const ModelSpec& model,
                                                                   std::stop_token stop, Use use)
{
    const std::filesystem::path folder = TRY(ensure_model(model, stop));
    auto used = use(folder);
    if (used || used.error().kind != ErrorKind::UnusableModel)
        return used;
    TRY(fetch_model_anew(model, used.error(), stop));
    used = use(folder);
    if (!used && used.error().kind == ErrorKind::UnusableModel)
        used.error().kind = ErrorKind::Other;
    return used;
}
template <class Use>
std::invoke_result_t<Use, const std::filesystem::path&> with_model(std::string_view id, std::stop_token stop,
                                                                   Use use)
{
    const ModelSpec* model = TRY(known_model(id));
    return with_model(*model, std::move(stop), std::move(use));
}
