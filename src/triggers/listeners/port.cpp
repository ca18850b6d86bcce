#include "triggers/listeners/port.h"

#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <set>
#include <span>
#include <utility>

#include "base/error.h"
#include "base/reason.h"
#include "scripts/processes/stop_event.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;

constexpr int kEventsPerRound = 16;  // few, since what a round reads is held in memory until it is stored
constexpr int kDatagramsPerRound = 256;
constexpr int kReceiveBuffer = 8 << 20;  // holds a burst of datagrams, as far as the system allows it
constexpr auto kAcceptPause = 1s;        // after a failure that passes, such as a lack of descriptors
constexpr auto kReportInterval = 10s;

[[noreturn]] void Fail(std::string_view what, const std::string& reason) {
    base::ThrowInvalid(fmt::format("{}: {}", what, reason));
}

[[noreturn]] void RefuseListening(const PortAddress& address, std::string_view cause, base::Reason reason) {
    base::ThrowInvalid(fmt::format("can't listen to {}: {}", address.Text(), cause),
                       std::move(reason).With("address", address.Text()).With("cause", cause));
}
[[noreturn]] void RefuseListening(const PortAddress& address, std::string_view cause) {
    RefuseListening(address, cause, base::OnPages("error.port_refused"));
}

struct Free {
    void operator()(addrinfo* found) const { ::freeaddrinfo(found); }
};

// An empty host is every address, of both families where the machine has them.
std::unique_ptr<addrinfo, Free> Resolve(const PortAddress& address) {
    const addrinfo hints{.ai_flags = AI_PASSIVE | AI_NUMERICSERV,
                         .ai_family = AF_UNSPEC,
                         .ai_socktype = address.protocol == Protocol::Tcp ? SOCK_STREAM : SOCK_DGRAM};
    const std::string port = std::to_string(address.port);
    addrinfo* found = nullptr;
    const int failure =
        ::getaddrinfo(address.host.empty() ? nullptr : address.host.c_str(), port.c_str(), &hints, &found);
    if (failure != 0) RefuseListening(address, ::gai_strerror(failure));
    return std::unique_ptr<addrinfo, Free>(found);
}

base::File Open(const addrinfo& at) {
    base::File socket(::socket(at.ai_family, at.ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, at.ai_protocol));
    if (!socket.IsOpen()) return socket;
    const int on = 1;
    const int off = 0;
    if (at.ai_family == AF_INET6) ::setsockopt(socket.Number(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (at.ai_socktype == SOCK_STREAM) {
        ::setsockopt(socket.Number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    } else {
        ::setsockopt(socket.Number(), SOL_SOCKET, SO_RXQ_OVFL, &on, sizeof on);
        if (::setsockopt(socket.Number(), SOL_SOCKET, SO_RCVBUFFORCE, &kReceiveBuffer, sizeof kReceiveBuffer) != 0)
            ::setsockopt(socket.Number(), SOL_SOCKET, SO_RCVBUF, &kReceiveBuffer, sizeof kReceiveBuffer);
    }
    const bool listens = ::bind(socket.Number(), at.ai_addr, at.ai_addrlen) == 0 &&
                         (at.ai_socktype != SOCK_STREAM || ::listen(socket.Number(), SOMAXCONN) == 0);
    return listens ? std::move(socket) : base::File();
}

std::string TextOf(const sockaddr_storage& address, socklen_t size) {
    char host[NI_MAXHOST];
    char port[NI_MAXSERV];
    if (::getnameinfo(reinterpret_cast<const sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                      NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    std::string_view name = host;
    // An IPv4 client of a socket that takes both families.
    constexpr std::string_view kMapped = "::ffff:";
    if (name.starts_with(kMapped) && name.find('.') != std::string_view::npos) name.remove_prefix(kMapped.size());
    return name.find(':') == std::string_view::npos ? fmt::format("{}:{}", name, port)
                                                    : fmt::format("[{}]:{}", name, port);
}

}  // namespace

std::string PortAddress::Text() const {
    return fmt::format("{} {}:{}", protocol == Protocol::Tcp ? "tcp" : "udp", host.empty() ? "*" : host, port);
}

void RefuseTaken(const PortAddress& address, const std::optional<PortAddress>& current) {
    if (!current || current->protocol != address.protocol || current->port != address.port) Port{address};
}

Port::Port(const PortAddress& address) : protocol_(address.protocol), events_(::epoll_create1(EPOLL_CLOEXEC)) {
    if (address.port < 1 || address.port > 65535) RefuseListening(address, "this is no port");
    const auto found = Resolve(address);
    int reason = 0;
    std::set<std::string> opened;  // a resolver may name an address twice
    // Without a host, the family that takes both comes first, and is enough.
    for (const int family : {AF_INET6, AF_INET})
        for (const addrinfo* at = found.get(); at; at = at->ai_next) {
            if (at->ai_family != family || (address.host.empty() && !entrances_.empty())) continue;
            if (!opened.emplace(reinterpret_cast<const char*>(at->ai_addr), at->ai_addrlen).second) continue;
            if (base::File socket = Open(*at); socket.IsOpen()) {
                entrances_.push_back({std::move(socket)});
                continue;
            }
            if (reason == 0 || errno == EADDRINUSE) reason = errno;
            if (reason == EADDRINUSE)
                RefuseListening(address, std::strerror(reason), base::OnPages("error.port_taken"));
        }
    if (entrances_.empty()) RefuseListening(address, std::strerror(reason));
}

void Port::WatchEntrances(std::uint32_t events) const {
    for (const Entrance& entrance : entrances_) Watch(entrance.socket.Number(), events);
}

std::uint32_t Port::Lost() const {
    std::uint32_t lost = 0;
    for (const Entrance& entrance : entrances_) lost += entrance.lost;
    return lost;
}

void Port::Watch(int descriptor, std::uint32_t events) const {
    epoll_event event{.events = events, .data = {.fd = descriptor}};
    if (::epoll_ctl(events_.Number(), EPOLL_CTL_ADD, descriptor, &event) != 0 &&
        ::epoll_ctl(events_.Number(), EPOLL_CTL_MOD, descriptor, &event) != 0)
        Fail("can't watch a socket", std::strerror(errno));
}

void Port::Serve(PortReader& reader, std::size_t max_piece, const std::stop_token& stop,
                 const std::function<void(std::uint32_t)>& lost) {
    const scripts::StopEvent stopped(stop, {});
    Watch(stopped.Number(), EPOLLIN);
    WatchEntrances(EPOLLIN);
    buffer_.resize(max_piece);
    for (bool goes_on = true; goes_on && !stop.stop_requested(); goes_on = reader.RoundEnded()) {
        epoll_event ready[kEventsPerRound];
        const int wait = accept_again_ || Lost() != reported_lost_ ? 1000 : -1;
        const int count = ::epoll_wait(events_.Number(), ready, kEventsPerRound, wait);
        if (accept_again_ && Clock::now() >= *accept_again_) {
            accept_again_.reset();
            WatchEntrances(EPOLLIN);
        }
        for (const epoll_event& event : std::span(ready, static_cast<std::size_t>(std::max(count, 0)))) {
            const int descriptor = event.data.fd;
            if (descriptor == stopped.Number()) continue;
            const auto entrance =
                std::ranges::find(entrances_, descriptor, [](const Entrance& one) { return one.socket.Number(); });
            if (entrance == entrances_.end()) Read(reader, descriptor);
            else if (protocol_ == Protocol::Tcp) Accept(reader, entrance->socket);
            else ReadDatagrams(reader, *entrance);
        }
        const std::uint32_t all_lost = Lost();
        if (lost && all_lost != reported_lost_ && Clock::now() - reported_at_ > kReportInterval) {
            lost(all_lost - std::exchange(reported_lost_, all_lost));
            reported_at_ = Clock::now();
        }
    }
    connections_.clear();
    unread_ = 0;
}

void Port::Accept(PortReader& reader, const base::File& entrance) {
    sockaddr_storage from{};
    socklen_t size = sizeof from;
    base::File socket(
        ::accept4(entrance.Number(), reinterpret_cast<sockaddr*>(&from), &size, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (!socket.IsOpen()) {
        if (errno == EBADF || errno == EINVAL || errno == ENOTSOCK) Fail("can't accept", std::strerror(errno));
        if (errno != EMFILE && errno != ENFILE && errno != ENOBUFS && errno != ENOMEM) return;
        WatchEntrances(0);
        accept_again_ = Clock::now() + kAcceptPause;
        return;
    }
    if (connections_.size() >= kMaxConnections) MakeRoom(reader);
    // A peer that has vanished is noticed after some hours.
    const int on = 1;
    ::setsockopt(socket.Number(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    const int number = socket.Number();
    Watch(number, EPOLLIN);
    Connection& connection = connections_[number];
    connection.address = TextOf(from, size);
    connection.socket = std::move(socket);
    connection.lastRead = Clock::now();
    reader.Connected(connection);
}

void Port::MakeRoom(PortReader& reader) {
    const auto silent =
        std::ranges::min_element(connections_, {}, [](const auto& entry) { return entry.second.lastRead; });
    reader.Closed(silent->second);
    Close(silent);
}

void Port::Close(std::map<int, Connection>::iterator connection) {
    unread_ -= connection->second.unread.size();
    connections_.erase(connection);
}

void Port::Read(PortReader& reader, int socket) {
    const auto found = connections_.find(socket);
    if (found == connections_.end()) return;  // closed in this round
    Connection& connection = found->second;
    const ssize_t size = ::recv(socket, buffer_.data(), buffer_.size(), 0);
    if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
    connection.lastRead = Clock::now();
    if (size > 0) {
        unread_ -= connection.unread.size();
        const bool stays = reader.Received(connection, {buffer_.data(), static_cast<std::size_t>(size)});
        unread_ += connection.unread.size();
        if (stays && unread_ <= kMaxUnread) return;
    }
    if (size == 0) reader.Closed(connection);
    Close(found);
}

void Port::ReadDatagrams(PortReader& reader, Entrance& entrance) {
    for (int left = kDatagramsPerRound; left > 0; --left) {
        sockaddr_storage from{};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(std::uint32_t))];
        iovec piece{.iov_base = buffer_.data(), .iov_len = buffer_.size()};
        msghdr message{.msg_name = &from,
                       .msg_namelen = sizeof from,
                       .msg_iov = &piece,
                       .msg_iovlen = 1,
                       .msg_control = control,
                       .msg_controllen = sizeof control};
        const ssize_t size = ::recvmsg(entrance.socket.Number(), &message, 0);
        if (size < 0) {
            if (errno != EAGAIN && errno != EINTR) Fail("can't receive", std::strerror(errno));
            return;
        }
        for (cmsghdr* header = CMSG_FIRSTHDR(&message); header; header = CMSG_NXTHDR(&message, header))
            if (header->cmsg_level == SOL_SOCKET && header->cmsg_type == SO_RXQ_OVFL)
                std::memcpy(&entrance.lost, CMSG_DATA(header), sizeof entrance.lost);
        Peer sender{.address = TextOf(from, message.msg_namelen)};
        reader.Received(sender, {buffer_.data(), static_cast<std::size_t>(size)});
    }
}

}  // namespace triggers
