#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <unordered_map>

#include "state/asks.h"
#include "state/locks.h"

namespace agents {

// Which sessions an agent is working in, in any process of the installation. One run at a time: a second one would work
// on the same history.
class SessionRuns {
public:
    SessionRuns(state::Locks& locks, state::Asks& asks);

    // A run's hold on its session, which begins before it reads the history and ends after its last row.
    class Run {
    public:
        // Requested by a person who stops the run, or when the server ends.
        std::stop_token Stop() const { return stop_.get_token(); }

    private:
        friend class SessionRuns;

        state::LockHandle lock_;
        std::stop_source stop_;
        std::optional<std::stop_callback<std::function<void()>>> lock_lost_;
    };
    // Waits while another run holds the session. Null when the server ends.
    std::shared_ptr<Run> Begin(const std::string& session);

    bool IsSessionRunning(const std::string& session);
    // For who changes a session as a whole: no run begins meanwhile. Null while one is going on.
    state::LockHandle TryLock(const std::string& session);
    // Reaches the run wherever it is. A session without one has nothing to stop.
    void RequestSessionStop(const std::string& session);
    // Stops all runs of this process, and refuses new ones.
    void StopAll();

private:
    void StopHere(const std::string& session);

    state::Locks& locks_;
    state::Asks& asks_;
    std::stop_source end_;
    std::mutex mutex_;
    std::unordered_map<std::string, std::weak_ptr<Run>> runs_;
    state::Subscription serving_;
};

}  // namespace agents
