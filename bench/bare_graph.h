// Graphs run by a plain loop over the runtime: what the speech engines are measured against.
#pragma once

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include <onnxruntime_cxx_api.h>

#include "measure.h"

class BareGraph
{
public:
    explicit BareGraph(const std::filesystem::path& file)
    {
        static Ort::Env environment;
        Ort::SessionOptions options;
        options.SetIntraOpNumThreads(4);
        options.SetInterOpNumThreads(2);
        m_session = Ort::Session(environment, file.c_str(), options);
        Ort::AllocatorWithDefaultOptions allocator;
        for (std::size_t i = 0; i < m_session.GetInputCount(); i++)
            m_inputs.emplace_back(m_session.GetInputNameAllocated(i, allocator).get());
        for (std::size_t i = 0; i < m_session.GetOutputCount(); i++)
            m_outputs.emplace_back(m_session.GetOutputNameAllocated(i, allocator).get());
    }
    std::vector<Ort::Value> run(const std::vector<Ort::Value>& inputs)
    {
        std::vector<const char*> input_names, output_names;
        for (const std::string& name : m_inputs)
            input_names.push_back(name.c_str());
        for (const std::string& name : m_outputs)
            output_names.push_back(name.c_str());
        return m_session.Run({}, input_names.data(), inputs.data(), inputs.size(), output_names.data(),
                             output_names.size());
    }

private:
    Ort::Session m_session{nullptr};
    std::vector<std::string> m_inputs, m_outputs;
};

template <class T>
Ort::Value zeros(std::vector<std::int64_t> shape)
{
    Ort::AllocatorWithDefaultOptions allocator;
    Ort::Value value = Ort::Value::CreateTensor<T>(allocator, shape.data(), shape.size());
    std::fill_n(value.GetTensorMutableData<T>(), value.GetTensorTypeAndShapeInfo().GetElementCount(), T{});
    return value;
}
