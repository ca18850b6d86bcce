/*
 * Sends and receives messages made of an eight-byte length, in the machine's byte order, and the
 * text. SendFrame writes both through SendAll, while Receive keeps its progress in the Frame, so a
 * message may arrive over many calls.
 */
#include "scripts/processes/frames.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include "base/error.h"

namespace scripts {

bool SendAll(int socket, std::string_view bytes) {
    while (!bytes.empty()) {
        // May take just a part, or fail after the timeout. After a false, the reader may have half
        // a message, so the stream can't carry another.
        const ssize_t sent = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0) return false;
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

Sockets MakeSockets() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw base::Error(base::codes::kInternal, "can't start the script", std::strerror(errno));
    constexpr timeval kTimeout{.tv_sec = 10};
    ::setsockopt(ends[0], SOL_SOCKET, SO_SNDTIMEO, &kTimeout, sizeof kTimeout);
    return {base::File(ends[0]), base::File(ends[1])};
}

bool SendFrame(int socket, std::string_view text) {
    const std::uint64_t size = text.size();
    char head[sizeof size];
    std::memcpy(head, &size, sizeof size);
    return SendAll(socket, {head, sizeof head}) && SendAll(socket, text);
}

Frame::State Frame::Receive(int socket, bool waits) {
    char piece[std::size_t(64) << 10];
    for (;;) {
        // Asks for no more than this message lacks, so the next one stays in the socket. A text of
        // 5 bytes takes 8, then 5; a length of 0 is complete at once.
        const std::size_t missing = size_ ? *size_ - text_.size() : sizeof(std::uint64_t) - head_.size();
        if (missing == 0) return State::Complete;
        const ssize_t count = ::recv(socket, piece, std::min(missing, sizeof piece), waits ? 0 : MSG_DONTWAIT);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0 && errno == EAGAIN) return State::Incomplete;
        if (count <= 0) return State::Broken;
        (size_ ? text_ : head_).append(piece, static_cast<std::size_t>(count));
        if (size_ || head_.size() < sizeof(std::uint64_t)) continue;
        std::uint64_t size = 0;
        std::memcpy(&size, head_.data(), sizeof size);
        // Checked before any text is stored.
        if (size > kMaxInFrame) return State::Broken;
        size_ = size;
    }
}

}  // namespace scripts
