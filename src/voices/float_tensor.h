// Tensors of speech models whose files decide how precise their numbers are: 32-bit floats, or half as long.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "models/inference.h"

// The type of the first input that holds such numbers; half precision for a model without one.
TensorType float_input_type(const InferenceSession& session);

// With numbers of that type, rounded to the nearest. One that has them already comes back as it is.
Tensor with_float_type(const Tensor& tensor, TensorType type);

// All numbers of an output, named in errors.
Result<std::vector<float>> read_floats(const Tensor& output, std::string_view name);

// One row of an output of the shape [1, rows, width].
Result<std::vector<float>> read_row(const Tensor& output, std::string_view name, std::size_t row);
Result<std::vector<float>> read_last_row(const Tensor& output, std::string_view name);
