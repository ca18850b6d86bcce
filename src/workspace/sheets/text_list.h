/*
 * Packs texts end to end in one string and keeps, for each, only the offset where it ends; a text
 * begins where the one before it ends. Add starts a new text and Extend lengthens the last, so
 * Extend needs an earlier Add.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace workspace {

// Millions of short texts, kept as one long one.
class TextList {
public:
    // Makes room for so many bytes of text.
    void Reserve(std::size_t bytes) { text_.reserve(std::min(bytes, kMaxBytes)); }
    std::size_t Size() const { return ends_.size(); }
    std::string_view operator[](std::size_t at) const {
        // After "ab" and "cde", `ends_` is {2, 5}, so text 1 is the 3 bytes from 2.
        const std::size_t begin = at == 0 ? 0 : ends_[at - 1];
        return std::string_view(text_).substr(begin, ends_[at] - begin);
    }

    void Add(std::string_view text) {
        if (Size() >= kMaxTexts) base::ThrowInvalid("the file has more than 20 million cells");
        ends_.push_back(static_cast<std::uint32_t>(text_.size()));
        Extend(text);
    }
    // The latest one grows.
    void Extend(std::string_view text) {
        // Checked before appending, so that the offsets fit the 32 bits of `ends_`.
        if (text_.size() + text.size() > kMaxBytes) base::ThrowInvalid("the file has more than 256 MB of text");
        text_ += text;
        ends_.back() = static_cast<std::uint32_t>(text_.size());
    }

private:
    static constexpr std::size_t kMaxTexts = 20'000'000;
    static constexpr std::size_t kMaxBytes = std::size_t(256) << 20;

    std::string text_;
    std::vector<std::uint32_t> ends_;
};

}  // namespace workspace
