/*
 * Lets callers work in 32-bit floats whichever of two precisions a model uses. Inputs are
 * converted to the type that float_input_type finds; outputs are widened by floats_of. The read
 * functions check type and shape first and return a failure, while the conversions rely on their
 * caller for that.
 */
#include "voices/float_tensor.h"

#include <algorithm>
#include <bit>
#include <span>

namespace {

float widen(Float16 number)
{
    return static_cast<float>(std::bit_cast<_Float16>(number));
}

Float16 narrow(float number)
{
    // Numbers too large for half precision become infinite, such as 70000; the largest finite one
    // is 65504.
    return std::bit_cast<Float16>(static_cast<_Float16>(number));
}

bool holds_floats(TensorType type)
{
    return type == TensorType::Float32 || type == TensorType::Float16;
}

// What is not Float32 is read as Float16, and subspan checks no bounds: type and range must be
// right before the call.
std::vector<float> floats_of(const Tensor& tensor, std::size_t first, std::size_t count)
{
    std::vector<float> numbers(count);
    if (tensor.type() == TensorType::Float32)
        std::ranges::copy(tensor.values<float>().subspan(first, count), numbers.begin());
    else
        std::ranges::transform(tensor.values<Float16>().subspan(first, count), numbers.begin(), widen);
    return numbers;
}

Result<> expect_rows(const Tensor& output, std::string_view name)
{
    if (!holds_floats(output.type()))
        return failure("{} neither f32 nor f16", name);
    if (output.shape().size() != 3)
        return failure("{} not 3D", name);
    return {};
}

}

TensorType float_input_type(const InferenceSession& session)
{
    auto found = std::ranges::find_if(session.inputs(), holds_floats, &TensorInfo::type);
    return found == session.inputs().end() ? TensorType::Float16 : found->type;
}

Tensor with_float_type(const Tensor& tensor, TensorType type)
{
    if (tensor.type() == type)
        return tensor;
    std::vector<float> numbers = floats_of(tensor, 0, tensor.count());
    if (type == TensorType::Float32)
        return Tensor::own(tensor.shape(), std::move(numbers));
    std::vector<Float16> halves(numbers.size());
    std::ranges::transform(numbers, halves.begin(), narrow);
    return Tensor::own(tensor.shape(), std::move(halves));
}

Result<std::vector<float>> read_floats(const Tensor& output, std::string_view name)
{
    if (!holds_floats(output.type()))
        return failure("{} neither f32 nor f16", name);
    return floats_of(output, 0, output.count());
}

Result<std::vector<float>> read_row(const Tensor& output, std::string_view name, std::size_t row)
{
    TRY(expect_rows(output, name));
    const auto width = static_cast<std::size_t>(output.shape()[2]);
    // The count also catches a shape such as [1, 5, 0] or [0, 5, 8], which has rows by its second
    // dimension but no numbers to read.
    if (row >= static_cast<std::size_t>(output.shape()[1]) || output.count() == 0)
        return failure("{} has no row {}", name, row);
    return floats_of(output, row * width, width);
}

Result<std::vector<float>> read_last_row(const Tensor& output, std::string_view name)
{
    TRY(expect_rows(output, name));
    // Without rows this asks for row 0, which read_row refuses, instead of letting -1 wrap to a
    // huge index.
    return read_row(output, name, static_cast<std::size_t>(std::max<std::int64_t>(output.shape()[1], 1) - 1));
}
