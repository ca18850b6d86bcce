/*
 * Keeps a wait on a database socket within a deadline, a stop request and a cap on received data.
 * The deadline is fixed when an object is made, and copies share it. Passed judges the limits;
 * Check throws its verdict, while Wait polls the socket between calls to it.
 */
#include "nodes/sql/sql_limits.h"

#include <fmt/format.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <poll.h>

#include "http/client/client.h"

namespace nodes::sql {
namespace {

constexpr int kTick = 20;  // milliseconds between two looks at the limits

// The system call fails for a socket whose connection was not completed, which tells an
// unreachable host from a slow answer.
bool IsConnected(int socket) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    return ::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) == 0;
}

}  // namespace

Limits::Limits(std::chrono::seconds time, std::stop_token stop, const char* late)
    : time_(time), end_(std::chrono::steady_clock::now() + time), stop_(std::move(stop)), late_(late) {}

Limits Limits::OfLogin(std::chrono::seconds time, std::stop_token stop) {
    return {time, std::move(stop), "the database can't be reached"};
}

Limits Limits::OfStatement(std::chrono::seconds time, std::stop_token stop) {
    return {time, std::move(stop), "no answer from the database"};
}

std::optional<Abandoned> Limits::Passed(int socket) const {
    if (stop_.stop_requested()) return Abandoned("the statement was canceled");
    if (std::chrono::steady_clock::now() >= end_)
        return Abandoned(fmt::format("{} within {} s", late_, time_.count()),
                         IsConnected(socket) ? base::Because("too_slow").At("timeout") : NobodyThere());
    if (IsFlooded(socket)) return TooMuch();
    return std::nullopt;
}

void Limits::Check(int socket) const {
    if (auto passed = Passed(socket)) throw *passed;
}

// Poll gives up after 20 ms, so a stop is noticed about that soon. An interrupted or failed poll
// returns no more than 0 and simply leads to another look at the limits.
int Limits::Wait(int socket, int events) const {
    while (!Passed(socket)) {
        pollfd watched{.fd = socket, .events = static_cast<short>(events), .revents = 0};
        if (::poll(&watched, 1, kTick) > 0) return watched.revents;
    }
    return 0;
}

bool Limits::IsFlooded(int socket) {
    tcp_info traffic{};
    socklen_t size = sizeof traffic;
    // A socket that gives no TCP figures doesn't count as flooded.
    return ::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &traffic, &size) == 0 &&
           traffic.tcpi_bytes_received > 2 * http::kMaxAnswerBytes;
}

base::Reason NobodyThere() { return base::Because("no_connection").At("cred"); }

Abandoned Limits::TooMuch() {
    return Abandoned(fmt::format("the rows take more than {} MiB", http::kMaxAnswerBytes >> 20));
}

}  // namespace nodes::sql
