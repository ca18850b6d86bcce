#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <stop_token>
#include <vector>

#include "base/files/file.h"

namespace ai {

// The meanings of texts as an embedding model gives them: one row for each text, all of length 1.
struct Vectors {
    std::size_t dimension = 0;
    std::vector<float> numbers;

    std::size_t Rows() const { return dimension == 0 ? 0 : numbers.size() / dimension; }
    std::span<const float> Row(std::size_t row) const { return std::span(numbers).subspan(row * dimension, dimension); }
};

struct Nearest {
    std::int64_t row = 0;
    double score = 0;  // the cosine: 1 for the same meaning
};

// Compares `wanted` with all rows of a file that holds nothing but little-endian floats, and gives the nearest first.
// Throws Error when the file's size doesn't fit `rows`.
std::vector<Nearest> FindNearest(const base::File& file, std::uint64_t file_size, std::int64_t rows,
                                 std::span<const float> wanted, std::size_t count);

}  // namespace ai
