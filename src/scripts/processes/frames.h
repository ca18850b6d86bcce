#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/file.h"

namespace scripts {

// Texts on a stream socket, each behind its size.
inline constexpr std::size_t kMaxInFrame = std::size_t(256) << 20;

// The two ends of one. Sending gives up on a reader that takes nothing for ten seconds.
struct Sockets {
    base::File ours;
    base::File theirs;
};
Sockets MakeSockets();

// False when nobody reads any more.
bool SendFrame(int socket, std::string_view text);

// Gathers one text as it comes.
class Frame {
public:
    enum class State { Incomplete, Complete, Broken };

    // Takes what is there.
    State Read(int socket) { return Receive(socket, false); }
    // Waits for all of it. False when the sender has gone.
    bool Await(int socket) { return Receive(socket, true) == State::Complete; }
    const std::string& Text() const { return text_; }

private:
    State Receive(int socket, bool waits);

    std::string head_;
    std::string text_;
    std::optional<std::size_t> size_;
};

}  // namespace scripts
