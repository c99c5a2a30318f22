// Rows of numbers: what the talker reads at each position, and the tables that they are taken from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <vector>

#include "base/result.h"

struct EmbeddingRows {
    std::size_t width = 0;
    std::vector<float> values; // row after row

    std::size_t count() const { return width == 0 ? 0 : values.size() / width; }
    std::span<const float> row(std::size_t index) const
    {
        return std::span(values).subspan(index * width, width);
    }
};

// Each fails when the widths differ.
Result<> append_row(EmbeddingRows& rows, std::span<const float> row);
Result<> add_to(std::span<float> sum, std::span<const float> row);
// The row of a code, which the table may not have.
Result<> add_code_to(std::span<float> sum, const EmbeddingRows& table, std::int64_t code);

// A .npy file with two dimensions of 32-bit floats.
Result<EmbeddingRows> read_embedding_table(const std::filesystem::path& folder, const std::string& name);
