#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"

namespace triggers {

enum class Protocol { Tcp, Udp };

struct PortAddress {
    Protocol protocol = Protocol::Tcp;
    std::string host;  // "" means every address of this machine
    std::int64_t port = 0;

    std::string Text() const;  // "udp 127.0.0.1:514"
};

// Refuses a port that somebody else has. `current` is the one that the workflow itself has now, if any.
void RefuseTaken(const PortAddress& address, const std::optional<PortAddress>& current);

// A client's TCP connection, or the sender of a datagram.
struct Peer {
    std::string address;  // with its port
    std::string unread;   // for the reader: what has arrived of an unfinished message
};

// What a kind of listener makes of the traffic.
class PortReader {
public:
    virtual ~PortReader() = default;

    virtual void Connected(Peer& /*peer*/) {}
    // A piece of a connection's stream, or a whole datagram. False closes the connection.
    virtual bool Received(Peer& peer, std::string_view bytes) = 0;
    virtual void Closed(Peer& /*peer*/) {}
    // Called after each round of reading. Nothing is read while it works, so a sender that is too quick has to wait.
    // False ends the service.
    virtual bool RoundEnded() = 0;
};

// A TCP or UDP port. One thread serves it with all its connections.
class Port {
public:
    // Above this number, the connection that has been silent for longest makes room for a new one.
    static constexpr std::size_t kMaxConnections = 10'000;
    // Of unfinished messages, in all connections. One that sends more is closed.
    static constexpr std::size_t kMaxUnread = 32 << 20;

    // Takes the port. Throws base::Error when it is taken or not allowed.
    explicit Port(const PortAddress& address);

    // Reads pieces of at most `max_piece` bytes until `stop` is requested or the reader ends it. Then all connections
    // are closed. Throws base::Error when the port fails. `lost` gets the number of datagrams that came too quickly.
    void Serve(PortReader& reader, std::size_t max_piece, const std::stop_token& stop,
               const std::function<void(std::uint32_t)>& lost = {});

private:
    using Clock = std::chrono::steady_clock;
    struct Connection : Peer {
        base::File socket;
        Clock::time_point lastRead;
    };

    // Where clients arrive. A name such as "localhost" may stand for an address of each family.
    struct Entrance {
        base::File socket;
        std::uint32_t lost = 0;  // datagrams, as the system counts them
    };

    void Watch(int descriptor, std::uint32_t events) const;
    void WatchEntrances(std::uint32_t events) const;
    std::uint32_t Lost() const;
    void Accept(PortReader& reader, const base::File& entrance);
    void MakeRoom(PortReader& reader);
    void Read(PortReader& reader, int socket);
    void Close(std::map<int, Connection>::iterator connection);
    void ReadDatagrams(PortReader& reader, Entrance& entrance);

    const Protocol protocol_;
    std::vector<Entrance> entrances_;
    base::File events_;
    std::map<int, Connection> connections_;
    std::size_t unread_ = 0;  // bytes in all of them
    std::optional<Clock::time_point> accept_again_;
    std::string buffer_;
    std::uint32_t reported_lost_ = 0;
    Clock::time_point reported_at_;
};

}  // namespace triggers
