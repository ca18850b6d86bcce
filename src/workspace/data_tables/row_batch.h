#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <span>
#include <string>
#include <vector>

#include "storage/connection.h"

namespace workspace {

// Rows on their way into a table, for one statement: on MySQL, each statement costs a way to the server and back.
class RowBatch {
public:
    explicit RowBatch(std::size_t width)
        : width_(width),
          max_rows_(std::clamp<std::size_t>(kMaxValues / std::max<std::size_t>(width, 1), 1, kMaxRows)) {}

    // Its texts are copied.
    void Add(std::span<const storage::Bound> row) {
        for (const storage::Bound& value : row) {
            const auto* text = std::get_if<std::string_view>(&value);
            values_.push_back(text ? storage::Bound(std::string_view(texts_.emplace_back(*text))) : value);
            if (text) bytes_ += text->size();
        }
        ++rows_;
    }
    bool IsFull() const { return rows_ == max_rows_ || bytes_ >= kMaxBytes; }
    std::size_t Rows() const { return rows_; }
    std::span<const storage::Bound> Row(std::size_t at) const {
        return std::span(values_).subspan(at * width_, width_);
    }
    void Clear() {
        values_.clear();
        texts_.clear();
        rows_ = bytes_ = 0;
    }

private:
    static constexpr std::size_t kMaxRows = 250;
    static constexpr std::size_t kMaxValues = 8000;  // SQLite binds 32,766
    static constexpr std::size_t kMaxBytes = std::size_t(1) << 20;

    const std::size_t width_;
    const std::size_t max_rows_;
    std::size_t rows_ = 0;
    std::size_t bytes_ = 0;
    std::vector<storage::Bound> values_;
    std::deque<std::string> texts_;
};

}  // namespace workspace
