#include "models/onnx_util.h"

#include <algorithm>

#include "base/error_text.h"
#include "base/log.h"
#include "base/text.h"
#include "models/native_lib_setup.h"
#include "models/onnx_runtime.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::onnx_util";

constexpr std::pair<ONNXTensorElementDataType, TensorType> TYPES[] = {
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT, TensorType::Float32},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT16, TensorType::Float16},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_INT64, TensorType::Int64},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_INT32, TensorType::Int32},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_INT8, TensorType::Int8},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_UINT8, TensorType::UInt8},
    {ONNX_TENSOR_ELEMENT_DATA_TYPE_BOOL, TensorType::Bool},
};

TensorType type_of(ONNXTensorElementDataType type)
{
    const auto* found =
        std::ranges::find(TYPES, type, &std::pair<ONNXTensorElementDataType, TensorType>::first);
    return found == std::end(TYPES) ? TensorType::Other : found->second;
}

ONNXTensorElementDataType runtime_type(TensorType type)
{
    const auto* found =
        std::ranges::find(TYPES, type, &std::pair<ONNXTensorElementDataType, TensorType>::second);
    return found == std::end(TYPES) ? ONNX_TENSOR_ELEMENT_DATA_TYPE_UNDEFINED : found->first;
}

// The runtime has no code of its own for want of memory, only these words.
ErrorKind failure_kind(const Ort::Exception& error, ErrorKind otherwise)
{
    std::string_view text = error.what();
    for (std::string_view words : {"bad_alloc", "Failed to allocate memory", "out of memory"})
        if (text.contains(words))
            return ErrorKind::OutOfMemory;
    return otherwise;
}

Ort::Value as_runtime_value(const Tensor& tensor)
{
    static const auto memory = Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault);
    std::size_t bytes = tensor.count() * element_size(tensor.type());
    // The runtime takes inputs by a pointer to changeable memory and does not change them.
    return Ort::Value::CreateTensor(memory, const_cast<void*>(tensor.data()), bytes, tensor.shape().data(),
                                    tensor.shape().size(), runtime_type(tensor.type()));
}

Tensor as_tensor(Ort::Value value)
{
    auto kept = std::make_shared<Ort::Value>(std::move(value));
    Ort::TensorTypeAndShapeInfo info = kept->GetTensorTypeAndShapeInfo();
    TensorType type = type_of(info.GetElementType());
    return {type, info.GetShape(), kept->GetTensorRawData(), info.GetElementCount(), kept};
}

TensorInfo describe(std::string name, const Ort::TypeInfo& type)
{
    if (type.GetONNXType() != ONNX_TYPE_TENSOR)
        return {.name = std::move(name)};
    auto info = type.GetTensorTypeAndShapeInfo();
    return {std::move(name), type_of(info.GetElementType()), info.GetShape()};
}

class OnnxSession : public InferenceSession
{
public:
    explicit OnnxSession(Ort::Session session) : m_session(std::move(session))
    {
        Ort::AllocatorWithDefaultOptions allocator;
        for (std::size_t i = 0; i < m_session.GetInputCount(); ++i)
            m_inputs.push_back(
                describe(m_session.GetInputNameAllocated(i, allocator).get(), m_session.GetInputTypeInfo(i)));
        for (std::size_t i = 0; i < m_session.GetOutputCount(); ++i)
            m_outputs.push_back(describe(m_session.GetOutputNameAllocated(i, allocator).get(),
                                         m_session.GetOutputTypeInfo(i)));
        for (const TensorInfo& output : m_outputs)
            m_output_names.push_back(output.name);
    }

    const std::vector<TensorInfo>& inputs() const override { return m_inputs; }
    const std::vector<TensorInfo>& outputs() const override { return m_outputs; }

    Result<std::vector<Tensor>> run(const std::vector<NamedTensor>& inputs,
                                    const std::vector<std::string>& outputs, std::stop_token stop) override
    {
        try {
            return run_or_throw(inputs, outputs.empty() ? m_output_names : outputs, stop);
        } catch (const Ort::Exception& error) {
            return failure(failure_kind(error, ErrorKind::Other), "{}", error.what());
        }
    }

private:
    std::vector<Tensor> run_or_throw(const std::vector<NamedTensor>& inputs,
                                     const std::vector<std::string>& outputs, const std::stop_token& stop)
    {
        std::vector<const char*> input_names, output_names;
        std::vector<Ort::Value> values, results;
        for (const auto& [name, tensor] : inputs) {
            input_names.push_back(name.c_str());
            values.push_back(as_runtime_value(tensor));
        }
        for (const std::string& name : outputs) {
            output_names.push_back(name.c_str());
            results.emplace_back(nullptr);
        }
        Ort::RunOptions options;
        std::stop_callback end_on_stop(stop, [&] { options.SetTerminate(); });
        m_session.Run(options, input_names.data(), values.data(), values.size(), output_names.data(),
                      results.data(), results.size());
        std::vector<Tensor> tensors;
        tensors.reserve(results.size());
        for (Ort::Value& result : results)
            tensors.push_back(as_tensor(std::move(result)));
        return tensors;
    }

    Ort::Session m_session;
    std::vector<TensorInfo> m_inputs, m_outputs;
    std::vector<std::string> m_output_names;
};

// The runtime's exceptions end here; `prefix` tells the step that one stopped.
template <class Step>
Result<> attempt(const char* prefix, Step step)
{
    try {
        step();
        return {};
    } catch (const Ort::Exception& error) {
        return failure("{}{}", prefix, error.what());
    }
}

Result<Ort::SessionOptions> session_options(int threads, Waiting waiting)
{
    onnx_runtime(); // chooses the copy that makes the options
    Ort::SessionOptions options{nullptr};
    TRY(attempt("Failed to create session builder: ", [&] { options = Ort::SessionOptions(); }));
    TRY(attempt("Failed to set intra threads: ", [&] { options.SetIntraOpNumThreads(threads); }));
    TRY(attempt("Failed to set inter threads: ", [&] { options.SetInterOpNumThreads(2); }));
    if (waiting == Waiting::Sleep)
        TRY(attempt("Failed to let threads sleep: ",
                    [&] { options.AddConfigEntry("session.intra_op.allow_spinning", "0"); }));
    return options;
}

Result<std::unique_ptr<InferenceSession>>
load_model(const std::filesystem::path& model, Ort::SessionOptions& options, const std::stop_token& stop)
{
    std::stop_callback end_on_stop(stop, [&] { cancel_loading(options); });
    try {
        return std::make_unique<OnnxSession>(Ort::Session(onnx_runtime(), model.c_str(), options));
    } catch (const Ort::Exception& error) {
        if (stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        return failure(failure_kind(error, ErrorKind::UnusableModel), "{}", error.what());
    }
}

std::string file_name(const std::filesystem::path& path)
{
    return replace_invalid_utf8(path.filename().string());
}

// Why the card's libraries cannot be used at all, or nothing.
std::optional<std::string> why_not_cuda(const std::optional<std::filesystem::path>& folder,
                                        std::string_view model)
{
    if (!cuda_driver_available())
        return fmt::format("No NVIDIA CUDA driver; loading {} with CPU.", model);
    if (missing_cuda_libraries(folder).empty())
        return {};
    return fmt::format(
        "CUDA 13 runtime still downloading (missing libraries in {}); loading {} with CPU this run. Will "
        "retry CUDA on the next run.",
        folder ? folder->string() : "~/lumastra/lib", model);
}

}

Result<std::unique_ptr<InferenceSession>> create_cpu_session(const std::filesystem::path& model, int threads,
                                                             std::string_view label, Arena arena,
                                                             std::stop_token stop, GraphOptimization level,
                                                             Waiting waiting, Weights weights)
{
    log_info(LOG, "[{} CPU] Loading {} (CPU only, arena={})", label, file_name(model), arena == Arena::On);
    Ort::SessionOptions options = TRY(session_options(threads, waiting));
    TRY(attempt("Failed to configure CPU EP: ",
                [&] { arena == Arena::On ? options.EnableCpuMemArena() : options.DisableCpuMemArena(); }));
    if (level == GraphOptimization::None)
        TRY(attempt("Failed to set optimization level: ",
                    [&] { options.SetGraphOptimizationLevel(ORT_DISABLE_ALL); }));
    if (weights == Weights::InTheirFile)
        TRY(attempt("Failed to leave weights unpacked: ",
                    [&] { options.AddConfigEntry("session.disable_prepacking", "1"); }));
    auto session = load_model(model, options, stop);
    if (!session)
        return failure("Failed to load ONNX model {}: {}", model.string(), session.error());
    return session;
}

Result<std::unique_ptr<InferenceSession>> create_cuda_session(const std::filesystem::path& model, int threads,
                                                              std::string_view label, std::stop_token stop,
                                                              Arena arena, Waiting waiting)
{
    const std::string name = file_name(model);
    auto use_cpu = [&] {
        return create_cpu_session(model, threads, label, arena, stop, GraphOptimization::All, waiting);
    };
    std::optional<std::filesystem::path> libraries = cuda_lib_dir();
    if (std::optional<std::string> reason = why_not_cuda(libraries, name)) {
        log_info(LOG, "[{} CUDA] {}", label, *reason);
        return use_cpu();
    }
    preload_cuda_libraries(libraries);

    Ort::SessionOptions options = TRY(session_options(threads, waiting));
    Result<> enabled = use_cuda(options);
    auto session = load_model(model, options, stop);
    if (!enabled) {
        log_warn(LOG, "[{} CUDA] Failed to enable CUDA EP: {}. Falling back to CPU.", label, enabled.error());
        if (!session)
            log_warn(
                LOG,
                "[{} CUDA] CPU session after EP failure also failed: {}. Trying a fresh CPU-only builder.",
                label, session.error());
    } else if (session) {
        log_info(LOG, "[{} CUDA] Enabled CUDA EP (NVIDIA GPU) for {}", label, name);
    } else {
        log_warn(LOG, "[{} CUDA] CUDA session failed for {}: {}. Falling back to CPU.", label, name,
                 session.error());
    }
    return session ? std::move(session) : use_cpu();
}

Result<> check_cuda()
{
    std::optional<std::filesystem::path> libraries = cuda_lib_dir();
    if (!cuda_driver_available())
        return failure("there is no NVIDIA driver");
    if (auto missing = missing_cuda_libraries(libraries); !missing.empty())
        return failure("{} is missing", missing.front());
    preload_cuda_libraries(libraries);
    Ort::SessionOptions options = TRY(session_options(1, Waiting::Spin));
    return use_cuda(options);
}

Result<std::unique_ptr<InferenceSession>> load_onnx_session_file(const std::filesystem::path& model,
                                                                 std::string_view label, std::stop_token stop,
                                                                 GraphOptimization level, Weights weights)
{
    return create_cpu_session(model, 4, label, Arena::On, std::move(stop), level, Waiting::Spin, weights);
}

bool same_path(const std::filesystem::path& one, const std::filesystem::path& other)
{
    // lexically_normal would also resolve "..", which may lead elsewhere through a link.
    auto parts = [](const std::filesystem::path& path) {
        std::vector<std::filesystem::path> kept;
        for (const auto& part : path)
            if (!part.empty() && part != ".")
                kept.push_back(part);
        return kept;
    };
    return parts(one) == parts(other);
}
