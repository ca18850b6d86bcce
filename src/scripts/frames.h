#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace scripts {

// Texts on a stream socket, each behind its size.
inline constexpr std::size_t kMostInFrame = std::size_t(256) << 20;

// False when nobody reads any more.
bool SendFrame(int socket, std::string_view text);

// Gathers one text as it comes.
class Frame {
public:
    enum class State { Incomplete, Complete, Broken };

    // Takes what is there, and waits for it only on a blocking socket.
    State Read(int socket);
    const std::string& Text() const { return text_; }

private:
    std::string head_;
    std::string text_;
    std::optional<std::size_t> size_;
};

}  // namespace scripts
