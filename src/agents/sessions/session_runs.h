#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <unordered_map>

#include "agents/sessions/draft.h"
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
        // Rather than by the end of the server.
        bool WasStoppedByPerson() const { return by_person_; }

        Draft draft;

    private:
        friend class SessionRuns;

        state::LockHandle lock_;
        std::stop_source stop_;
        std::atomic<bool> by_person_ = false;
        std::optional<std::stop_callback<std::function<void()>>> lock_lost_;
    };
    // Waits while another run holds the session. Null when the server ends.
    std::shared_ptr<Run> Begin(const std::string& session);

    bool IsSessionRunning(const std::string& session);
    // For who changes a session as a whole: no run begins meanwhile. Null while one is going on.
    state::LockHandle TryLock(const std::string& session);
    // Reaches the run wherever it is. A session without one has nothing to stop.
    void RequestSessionStop(const std::string& session);
    // Hands over what the run is writing, wherever it is, or nothing. `take` is called once, on any thread, and must
    // not block.
    void ReadDraft(const std::string& session, std::function<void(std::optional<Draft::Content>)> take);
    // Stops all runs of this process, and refuses new ones.
    void StopAll();

private:
    std::shared_ptr<Run> RunHere(const std::string& session);
    void StopHere(const std::string& session);

    state::Locks& locks_;
    state::Asks& asks_;
    std::stop_source end_;
    std::mutex mutex_;
    std::unordered_map<std::string, std::weak_ptr<Run>> runs_;
    state::Subscription serving_stops_;
    state::Subscription serving_drafts_;
};

}  // namespace agents
