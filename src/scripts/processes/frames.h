#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace scripts {

// Length-prefixed messages on a stream socket.
inline constexpr std::size_t kMaxInFrame = std::size_t(256) << 20;

// A connected pair of sockets. Sending times out when the reader takes nothing for ten seconds.
struct Sockets {
    base::File ours;
    base::File theirs;
};
Sockets MakeSockets();

// Both give false when nobody reads any more. On a pipe, that would raise a signal.
bool SendAll(int socket, std::string_view bytes);
bool SendFrame(int socket, std::string_view text);

// Assembles one message as its bytes arrive.
class Frame {
public:
    enum class State { Incomplete, Complete, Broken };

    // Reads what is available, without blocking.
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
