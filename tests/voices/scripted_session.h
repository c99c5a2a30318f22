// A model whose answers the test writes.
#pragma once

#include <functional>
#include <map>

#include "models/inference.h"

using Inputs = std::map<std::string, Tensor>;
using Outputs = std::map<std::string, Tensor>;

class ScriptedSession : public InferenceSession
{
public:
    explicit ScriptedSession(std::function<Outputs(const Inputs&)> answer) : m_answer(std::move(answer)) {}
    const std::vector<TensorInfo>& inputs() const override { return m_none; }
    const std::vector<TensorInfo>& outputs() const override { return m_none; }
    Result<std::vector<Tensor>> run(const std::vector<NamedTensor>& inputs,
                                    const std::vector<std::string>& outputs, std::stop_token stop) override
    {
        if (stop.stop_requested())
            return failure("stopped");
        Inputs given;
        for (const auto& [name, tensor] : inputs)
            given.emplace(name, tensor);
        Outputs all = m_answer(given);
        std::vector<Tensor> asked;
        for (const std::string& name : outputs)
            asked.push_back(all.at(name));
        return asked;
    }

private:
    std::function<Outputs(const Inputs&)> m_answer;
    std::vector<TensorInfo> m_none;
};

inline std::unique_ptr<InferenceSession> script(std::function<Outputs(const Inputs&)> answer)
{
    return std::make_unique<ScriptedSession>(std::move(answer));
}

template <class T>
Tensor tensor(Shape shape, std::vector<T> values)
{
    return Tensor::own<T>(std::move(shape), std::move(values));
}
