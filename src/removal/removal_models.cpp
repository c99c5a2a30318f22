#include "removal/removal_models.h"

#include "base/error_text.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/log.h"
#include "models/model_registry.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::subtitle_remove";
constexpr const char *DETECTOR = "det_v3.onnx", *INPAINTER = "inpainting_lama_2025jan.onnx";

template <class Use>
std::invoke_result_t<Use, const fs::path&> with_removal_models(std::string_view name, std::stop_token stop,
                                                               Use use)
{
    auto used = with_model("subtitle-remove", stop, use);
    if (used || stop.stop_requested())
        return used;
    std::optional<CodedError> coded = parse_error_code(used.error());
    if (!coded || coded->code != "ERR_MODEL_DOWNLOAD")
        return used;
    log_error(LOG, "[SubtitleRemove] {}", used.error());
    return coded_failure(used.error().kind, "ERR_MODEL_DOWNLOAD", "{} model download failed", name);
}

// Loading happens outside the lock: a step that wants the memory back must not wait for a download.
template <class Model>
class Cache
{
public:
    explicit Cache(const char* file) : m_file(file) {}

    Result<std::shared_ptr<Model>> get(std::string_view name, std::stop_token stop)
    {
        if (auto kept = m_kept.copy())
            return kept;
        auto loaded = TRY(with_removal_models(
            name, stop, [&](const fs::path& folder) { return Model::load(folder / m_file, stop); }));
        m_kept.set(loaded);
        return loaded;
    }
    bool release()
    {
        return m_kept.with([](auto& kept) { return std::exchange(kept, nullptr) != nullptr; });
    }

private:
    const char* m_file;
    Guarded<std::shared_ptr<Model>> m_kept;
};

// Never destroyed: a task may still work with them while the program ends.
Cache<TextDetector>& detectors()
{
    static auto& cache = *new Cache<TextDetector>(DETECTOR);
    return cache;
}
Cache<Inpainter>& inpainters()
{
    static auto& cache = *new Cache<Inpainter>(INPAINTER);
    return cache;
}

}

Result<SubtitleRemover> load_removal_models(std::string_view name, std::stop_token stop)
{
    return with_removal_models(name, stop, [&](const fs::path& folder) {
        return load_subtitle_remover(folder / DETECTOR, folder / INPAINTER, stop);
    });
}

Result<std::shared_ptr<TextDetector>> cached_text_detector(std::string_view name, std::stop_token stop)
{
    return detectors().get(name, std::move(stop));
}

Result<std::shared_ptr<Inpainter>> cached_inpainter(std::string_view name, std::stop_token stop)
{
    return inpainters().get(name, std::move(stop));
}

std::size_t release_cached_removal_models()
{
    const std::size_t detector = detectors().release(), inpainter = inpainters().release();
    return detector + inpainter;
}
