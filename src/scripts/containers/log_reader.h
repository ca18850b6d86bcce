#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace scripts {

// Puts a container's log together. It comes in frames: a byte that tells errors from output, three zeros, four with the
// length, and the text.
class LogReader {
public:
    explicit LogReader(std::size_t max) : max_(max) {}

    // False when the text has exceeded its limit.
    bool Read(std::string_view piece) {
        while (!piece.empty()) {
            const std::size_t count = std::min(left_ > 0 ? left_ : kHeaderSize - header_.size(), piece.size());
            const std::string_view part = piece.substr(0, count);
            if (left_ > 0 && text.size() + count > max_) return false;
            (left_ > 0 ? text : header_) += part;
            if (left_ > 0 && !is_error_) output += part;
            piece.remove_prefix(count);
            if (left_ > 0) left_ -= count;
            else if (header_.size() == kHeaderSize) BeginFrame();
        }
        return true;
    }

    std::string text;    // all of it, in its order
    std::string output;  // without the errors

private:
    static constexpr std::size_t kHeaderSize = 8;
    static constexpr char kError = 2;

    void BeginFrame() {
        for (const char byte : header_.substr(4)) left_ = (left_ << 8) | static_cast<unsigned char>(byte);
        is_error_ = header_.front() == kError;
        header_.clear();
    }

    const std::size_t max_;
    std::string header_;
    bool is_error_ = false;
    std::size_t left_ = 0;  // of the frame's text
};

}  // namespace scripts
