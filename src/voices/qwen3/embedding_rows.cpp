/*
 * Loads .npy tables into memory and does the sums over rows that make up the talker's input.
 * read_embedding_table cuts a file into header and data, holds the header's shape, type and order
 * against the size of the data, and then copies the numbers out in one block. add_code_to finds a
 * code's row in such a table and adds it to a running sum, while append_row lets a table grow row
 * by row. Misfits come back as failures with a message.
 */
#include "voices/qwen3/embedding_rows.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"

namespace {

// Both are views into the bytes given to parse_npy, which must outlive them.
struct NpyFile {
    std::string_view header; // {'descr': '<f4', 'fortran_order': False, 'shape': (3072, 1024), }
    std::string_view data;
};

Result<NpyFile> parse_npy(std::string_view bytes)
{
    constexpr std::string_view MAGIC = "\x93NUMPY";
    if (!bytes.starts_with(MAGIC) || bytes.size() < 12)
        return failure("it is no .npy file");
    // Version 1 of the format keeps the length in two bytes at offset 8, so its header begins at
    // 10; later versions take four bytes and begin at 12. The size check above covers both.
    const std::size_t digits = bytes[6] == 1 ? 2 : 4; // of the header's length
    // Must start at zero, since version 1 fills just two of its four bytes.
    std::uint32_t length = 0;
    std::memcpy(&length, bytes.data() + 8, digits);
    const std::string_view rest = bytes.substr(8 + digits);
    if (length > rest.size())
        return failure("it ends within its header");
    return NpyFile{rest.substr(0, length), rest.substr(length)};
}

// What stands between the marks behind a key.
std::string_view header_value(std::string_view header, std::string_view key, char open, char close)
{
    // Each search starts behind the former hit: the key 'shape' with round brackets gives "3072,
    // 1024" for the header shown above. A missing key or mark gives an empty view.
    std::size_t begin = header.find(key);
    if (begin != header.npos)
        begin = header.find(open, begin + key.size());
    const std::size_t end = begin == header.npos ? header.npos : header.find(close, begin + 1);
    return end == header.npos ? std::string_view() : header.substr(begin + 1, end - begin - 1);
}

Result<std::vector<std::size_t>> read_shape(std::string_view header)
{
    std::vector<std::size_t> shape;
    for (std::string_view part : split(header_value(header, "'shape'", '(', ')'), ',')) {
        if (trim(part).empty()) // behind the last comma
            continue;
        std::optional<std::size_t> size = parse_number<std::size_t>(trim(part));
        if (!size)
            return failure("its shape is {}", part);
        shape.push_back(*size);
    }
    return shape;
}

}

Result<> append_row(EmbeddingRows& rows, std::span<const float> row)
{
    // The first row sets the width, so a default EmbeddingRows is a valid start.
    if (rows.values.empty())
        rows.width = row.size();
    if (row.size() != rows.width)
        return failure("concat_rows failed: a row of {} values among rows of {}", row.size(), rows.width);
    rows.values.insert(rows.values.end(), row.begin(), row.end());
    return {};
}

Result<> add_to(std::span<float> sum, std::span<const float> row)
{
    if (sum.size() != row.size())
        return failure("Rows of {} and {} values cannot be added", sum.size(), row.size());
    std::ranges::transform(sum, row, sum.begin(), std::plus{});
    return {};
}

Result<> add_code_to(std::span<float> sum, const EmbeddingRows& table, std::int64_t code)
{
    // The sign is tested before the cast, which would turn a negative code into a huge index.
    if (code < 0 || static_cast<std::size_t>(code) >= table.count())
        return failure("No embedding for code {}: the table has {}", code, table.count());
    return add_to(sum, table.row(static_cast<std::size_t>(code)));
}

Result<EmbeddingRows> read_embedding_table(const fs::path& folder, const std::string& name)
{
    Result<std::string> bytes = read_file(folder / name);
    if (!bytes)
        return failure("Failed to read {}: {}", (folder / name).string(), bytes.error());
    Result<NpyFile> file = parse_npy(*bytes);
    if (!file)
        return failure("Failed to parse {}: {}", name, file.error());
    Result<std::vector<std::size_t>> shape = read_shape(file->header);
    if (!shape)
        return failure("Failed to parse {}: {}", name, shape.error());
    if (shape->size() != 2)
        return failure("{}: expected 2D array, got {}D", name, shape->size());
    const std::string_view type = header_value(file->header, "'descr':", '\'', '\'');
    // Fortran order would put the numbers column after column, while row() counts on whole rows
    // lying one behind the other.
    if (type != "<f4" || !file->header.contains("'fortran_order': False"))
        return failure("Failed to read data from {}: it holds {} and not rows of 32-bit floats", name, type);

    EmbeddingRows table{.width = shape->back(), .values = std::vector<float>(file->data.size() / 4)};
    // A width of zero has to be caught first, as the remainder divides by it. For the shape (3072,
    // 1024) the data must hold 3145728 floats.
    if (table.width == 0 || table.values.size() % table.width != 0 || table.count() != shape->front())
        return failure("Shape mismatch in {}: {} values for {} rows of {}", name, table.values.size(),
                       shape->front(), table.width);
    std::memcpy(table.values.data(), file->data.data(), table.values.size() * sizeof(float));
    return table;
}
