#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>

#include "base/reason.h"

namespace nodes::sql {

// The database has not refused, but nobody waits for it any more. It may still be at work.
struct Abandoned : base::Failure {
    explicit Abandoned(std::string message, base::Reason reason = {})
        : base::Failure(base::codes::kInternal, std::move(message), std::move(reason)) {}
};

// What ends the wait for a database: the time, a stop of the run, and an answer without end. The client libraries' own
// limits begin anew with every byte that comes.
class Limits {
public:
    static Limits OfLogin(std::chrono::seconds time, std::stop_token stop);
    static Limits OfStatement(std::chrono::seconds time, std::stop_token stop);

    // The limit that has been passed, if any.
    std::optional<Abandoned> Passed(int socket) const;
    void Check(int socket) const;
    // For poll()'s events. Returns those that came, 0 when a limit was passed first.
    int Wait(int socket, int events) const;

    static Abandoned TooMuch();

private:
    Limits(std::chrono::seconds time, std::stop_token stop, const char* late);

    std::chrono::seconds time_;
    std::chrono::steady_clock::time_point end_;
    std::stop_token stop_;
    const char* late_;
};

}  // namespace nodes::sql
