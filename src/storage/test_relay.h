/*
 * Forwards bytes between clients and one server, with a single background thread that does all the
 * work in rounds. Each round polls the listener and the live links for at most 20 ms, accepts at
 * most one client and then moves what has arrived. `Set` may be called from the test's thread at
 * any time: the state and the links are shared under one mutex, and a new state shows in the next
 * round at the latest.
 */
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <list>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace storage {

// Stands between a test and a server on a loopback port, and fails in the ways in which networks do.
class TestRelay {
public:
    enum class State {
        Up,
        Down,         // connections end, and new ones are refused
        Silent,       // connections, new ones too, stay open and never carry a byte again
        CutsCommits,  // a connection ends once it has brought a commit to the server
    };

    // Port 0 lets the system choose a free port, which `getsockname` then reads back. The thread
    // starts last, when the listener and the port are ready.
    explicit TestRelay(const std::string& server_port) : server_port_(std::stoi(server_port)) {
        sockaddr_in address = Loopback(0);
        socklen_t size = sizeof address;
        if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener_, 128) != 0 ||
            getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size) != 0)
            throw std::runtime_error("the relay can't listen");
        port_ = std::to_string(ntohs(address.sin_port));
        thread_ = std::jthread([this](const std::stop_token& stop) {
            while (!stop.stop_requested()) Pass();
        });
    }
    ~TestRelay() {
        // Stops and joins the thread, so that no round still polls the listener when it is closed.
        thread_ = {};
        close(listener_);
    }

    const std::string& Port() const { return port_; }

    void Set(State state) {
        const std::lock_guard lock(mutex_);
        state_ = state;
        if (state == State::Down) links_.clear();
        // A link that has fallen silent stays so: after `Silent` and then `Up`, only new
        // connections carry bytes.
        for (Link& link : links_) link.isSilent |= state == State::Silent;
    }

private:
    struct Link {
        ~Link() {
            for (const int end : ends) {
                shutdown(end, SHUT_RDWR);  // closing alone waits for the poll that is under way
                close(end);
            }
        }
        std::array<int, 2> ends;
        bool isSilent = false;
    };

    static sockaddr_in Loopback(int port) {
        return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    }

    void Pass() {
        std::vector<pollfd> sockets{{listener_, POLLIN}};
        std::unique_lock lock(mutex_);
        // Silent links are left out, for their unread bytes would make each poll return at once.
        for (const Link& link : links_)
            if (!link.isSilent) sockets.insert(sockets.end(), {{link.ends[0], POLLIN}, {link.ends[1], POLLIN}});
        // `Set` needn't wait for the poll. Links that it closes meanwhile are gone from the list
        // before anything is copied.
        lock.unlock();
        poll(sockets.data(), sockets.size(), 20);
        lock.lock();
        if (sockets.front().revents) Accept();
        links_.remove_if([this](const Link& link) {
            // Only the way to the server is searched. `Copy` sends the bytes on before it returns
            // false, so the server gets the commit and the client never hears of it.
            const std::string_view last = state_ == State::CutsCommits ? "commit" : "";
            return !link.isSilent && !(Copy(link.ends[0], link.ends[1], last) && Copy(link.ends[1], link.ends[0]));
        });
    }

    void Accept() {
        Link& link = links_.emplace_back();
        link.ends = {accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC),
                     socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
        link.isSilent = state_ == State::Silent;
        const int yes = 1;
        for (const int end : link.ends) setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
        const sockaddr_in server = Loopback(server_port_);
        // When the relay is down, the client is accepted and dropped at once, as it is when the
        // server can't be reached.
        if (state_ == State::Down ||
            connect(link.ends[1], reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0)
            links_.pop_back();
    }

    // False when the link has ended, or has carried `last`.
    static bool Copy(int from, int to, std::string_view last = {}) {
        char bytes[65536];
        const ssize_t count = recv(from, bytes, sizeof bytes, MSG_DONTWAIT);
        if (count < 0) return errno == EAGAIN;
        const bool is_last = !last.empty() && std::string_view(bytes, count).find(last) != last.npos;
        return count > 0 && send(to, bytes, count, MSG_NOSIGNAL) == count && !is_last;
    }

    const int server_port_;
    const int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string port_;
    std::mutex mutex_;
    State state_ = State::Up;
    std::list<Link> links_;
    std::jthread thread_;
};

}  // namespace storage
