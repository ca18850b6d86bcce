#pragma once

#include <chrono>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "base/error.h"
#include "state/broadcast.h"

namespace state {

class Locks;

// The process that was asked has died. Unlike one that isn't ready, it may have done what it was asked.
class AskedHasDied : public base::Error {
public:
    AskedHasDied() : Error(base::codes::kInternal, "the other process has died") {}
};

// Requests to one particular process, for state that lives only in its memory. A request is served at most once.
class Asks {
public:
    virtual ~Asks() = default;

    // Called once, on any thread: with the answer, or with what the other side threw, or with a failure when nobody
    // answered in time.
    using Done = std::function<void(std::exception_ptr failure, std::string answer)>;
    // Holds no thread while it waits.
    virtual void Ask(std::int64_t member, const std::string& topic, std::string body, std::chrono::milliseconds limit,
                     Done done) = 0;
    // Asks whoever holds the lock, and fails when nobody does.
    void AskHolder(Locks& locks, const std::string& lock, const std::string& topic, std::string body,
                   std::chrono::milliseconds limit, Done done);

    // `answer` runs on a worker thread and may block.
    [[nodiscard]] virtual Subscription Serve(const std::string& topic,
                                             std::function<std::string(const std::string& body)> answer) = 0;
};

// For a process that is the only member.
std::unique_ptr<Asks> MemoryAsks();

}  // namespace state
