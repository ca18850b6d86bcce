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

    enum class StopCause {
        ServerEnd,
        Person,     // has stopped it
        LostRight,  // its person may not work in the project any more
        LostHold    // another process may have the session by now: this one couldn't reach the database for too long
    };

    // A run's hold on its session, which begins before it reads the history and ends after its last row.
    class Run {
    public:
        std::stop_token Stop() const { return stop_.get_token(); }
        // Who has requested that.
        StopCause WhyStopped() const { return why_; }

        Draft draft;

    private:
        friend class SessionRuns;
        using StopWith = std::optional<std::stop_callback<std::function<void()>>>;

        void End(StopCause why);
        void EndWith(StopWith& place, std::stop_token other, StopCause why);

        state::LockHandle lock_;
        std::stop_source stop_;
        std::atomic<StopCause> why_ = StopCause::ServerEnd;
        StopWith server_ends_;
        StopWith right_ends_;
        StopWith lock_ends_;
    };
    // Waits while another run holds the session. Null when the server ends, or the right to work there does.
    std::shared_ptr<Run> Begin(const std::string& session, const std::stop_token& right_ends);

    bool IsSessionRunning(const std::string& session);
    // For who changes a session as a whole: no run begins meanwhile. Null while one is going on.
    state::LockHandle TryLock(const std::string& session);
    // Reaches the run wherever it is. A session without one has nothing to stop.
    void RequestSessionStop(const std::string& session);
    // Hands over what the run is writing, wherever it is, or nothing. `take` is called once, on any thread, and must
    // not block.
    void ReadDraft(const std::string& session, std::function<void(std::optional<Draft::Content>)> take);
    // Waits until the session has no run. Throws Error when that takes long.
    void AwaitEnd(const std::string& session);
    // Requested when this process stops all its runs.
    std::stop_token ServerEnds() const { return end_.get_token(); }
    // Stops all runs of this process, and refuses new ones.
    void StopAll() { end_.request_stop(); }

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
