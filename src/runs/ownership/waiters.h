#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/workers.h"
#include "runs/live/background.h"
#include "runs/live/run.h"
#include "runs/ownership/signal_sender.h"
#include "state/broadcast.h"
#include "storage/database.h"

namespace runs {

// Tells people and programs how the runs stand for which they wait: those who have started a run of this process, and
// those who wait for runs that any process may end. They hold no thread: a broadcast tells of an end, and one periodic
// query for all of them makes up for broadcasts that got lost.
class Waiters {
public:
    Waiters(storage::Databases& databases, const workflows::NodeTypes& types, state::Broadcast& broadcast,
            Background& background, SignalSender& sender);

    // Tells all who wait for this run how it stands. Does nothing when they were told already.
    void Answer(Run& run);
    // Tells its caller this instead.
    static void AnswerCaller(Run& run, Result result);
    // The run goes on in another process, or nowhere until something wakes it. Its caller waits on, and a timeout stops
    // the run.
    void FollowElsewhere(Run& run);
    // Whether its caller must give it the time that a language model needs.
    bool AsksModel(const Run& run) const;

    enum class Takes : std::uint8_t {
        End,
        Answer,  // or the run's end, whichever comes first
    };
    // `answer` is called once: with the run's result, or with a late one at the deadline.
    void Add(const std::string& project, const std::string& uid, base::SteadyTime deadline, ResultHandler answer,
             Takes takes = Takes::End);
    bool IsEmpty() const { return count_ == 0; }

    // Tells the other processes that a run has ended here.
    void Announce(const std::string& uid);
    // The server ends: nobody waits longer than this any more, and then hears that his run goes on.
    void LimitWaits(std::chrono::milliseconds rest);
    void Stop();

private:
    struct Waiter {
        std::string project;
        ResultHandler answer;
        Takes takes = Takes::End;
        Timers::Id timer = {};
    };
    // The caller of a run that another process has, once his usual time is over.
    struct Distant {
        std::string project;
        std::string uid;
        ResultHandler answer;
        std::chrono::milliseconds timeout = {};
        base::SteadyTime deadline;
    };
    using Key = std::pair<std::string, std::uint64_t>;  // the run's uid, and a number of the waiter's own

    void AwaitAnswer(const Distant& caller);
    void StopElsewhere(const Distant& caller);
    static bool Concerns(const Result& result, const Waiter& waiter);
    bool IsAwaited(const Result& result);
    void Tell(const Result& result);
    void OnDeadline(const Key& key);
    void OnAnnounced(const std::string& uid);
    void LookAtAll();
    void LookAt(const std::string& project, const std::vector<std::string>& uids);

    storage::Databases& databases_;
    const workflows::NodeTypes& types_;
    state::Broadcast& broadcast_;
    Background& background_;
    SignalSender& sender_;
    std::mutex mutex_;
    std::map<Key, Waiter> waiters_;
    std::uint64_t added_ = 0;
    std::optional<std::chrono::milliseconds> rest_;  // once the server ends
    std::atomic<std::size_t> count_ = 0;
    state::Subscription ends_;
    std::optional<base::PeriodicTask> poll_;
};

}  // namespace runs
