#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>

#include "base/reason.h"

namespace nodes::sql {

// Thrown when we stop waiting for a database that has reported no error. The statement may still be running.
struct Abandoned : base::Failure {
    explicit Abandoned(std::string message, base::Reason reason = {})
        : base::Failure(base::codes::kInternal, std::move(message), std::move(reason)) {}
};

// Of a failure before anybody took the connection.
base::Reason NobodyThere();

// What ends the wait for a database: the timeout, a stop of the run, or an oversized response. The client libraries'
// own timeouts restart with every byte received.
class Limits {
public:
    static Limits OfLogin(std::chrono::seconds time, std::stop_token stop);
    static Limits OfStatement(std::chrono::seconds time, std::stop_token stop);

    // The limit that has been exceeded, if any.
    std::optional<Abandoned> Passed(int socket) const;
    void Check(int socket) const;
    // Waits for poll() events. Returns those that occurred, or 0 when a limit was exceeded first.
    int Wait(int socket, int events) const;

    static Abandoned TooMuch();
    // Whether far more data has arrived on a TCP connection than rows may take. The libraries buffer a whole value
    // before they return it.
    static bool IsFlooded(int socket);

private:
    Limits(std::chrono::seconds time, std::stop_token stop, const char* late);

    std::chrono::seconds time_;
    std::chrono::steady_clock::time_point end_;
    std::stop_token stop_;
    const char* late_;
};

}  // namespace nodes::sql
