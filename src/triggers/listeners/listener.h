#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <mutex>
#include <span>
#include <string>
#include <thread>

#include "triggers/listeners/transport.h"

namespace runs {
class Runs;
}

namespace triggers {

class ListenerProblems;

// Starts one workflow by the messages that its transport receives. It comes back by itself: a transport that fails is
// called again after a pause, which grows as long as it goes on failing. The log gets a line for each change of state,
// and people see the latest failure.
class Listener {
public:
    Listener(Target target, Transport& transport, runs::Runs& runs, ListenerProblems& problems);

    void RequestStop() { thread_.request_stop(); }
    // These wait for this long at most. The destructor waits for the end for as long as it takes.
    bool HasEnded(std::chrono::milliseconds wait) const { return IsSet(has_ended_, wait); }
    // Whether it can receive messages, or has found out that it can't.
    bool HasBegun(std::chrono::milliseconds wait) const { return IsSet(has_begun_, wait); }
    // What keeps it from receiving messages; "" while it works, and before it has begun.
    std::string Problem() const;

    // For the transport, on its thread.

    const Target& For() const { return target_; }
    std::stop_token StopToken() const { return stop_; }
    // Call when messages can come. `source` says where from.
    void Ready(std::string source);
    // Starts a run for each message, in their order, and returns once they are stored. It waits while too many runs of
    // the workflow are open and while the database is away, so a source that is too quick is read more slowly. Returns
    // how many messages were dealt with: less than all only when the listener is being stopped.
    std::size_t StartRuns(std::span<const std::string> messages);

    // The same for messages that can't return to their source: the log counts those that a stop leaves over.
    void StartAllRuns(std::span<const std::string> messages);
    // So many messages came too quickly, and nobody can have them any more.
    void Lost(std::uint32_t count) const;

private:
    static bool IsSet(const std::atomic<bool>& flag, std::chrono::milliseconds wait);
    void Run(const std::stop_token& stop);
    void Works();
    void Failed(const std::string& problem);
    void SetProblem(const std::string& problem);
    void WaitWhileCrowded();
    void StartSome(std::span<const std::string> messages);

    const Target target_;
    Transport& transport_;
    runs::Runs& runs_;
    ListenerProblems& problems_;
    std::stop_token stop_;
    std::size_t uncounted_ = 0;  // runs that were started since those were counted that no process has room for
    std::string source_;
    mutable std::mutex mutex_;
    std::string problem_;  // changed on its own thread, under the mutex
    std::atomic<bool> has_begun_ = false;
    std::atomic<bool> has_ended_ = false;
    std::jthread thread_;
};

}  // namespace triggers
