#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "base/workers.h"
#include "config/settings.h"
#include "runs/live/run.h"
#include "runs/ownership/owned_runs.h"
#include "runs/ownership/signal_sender.h"
#include "runs/records/open_run.h"
#include "state/broadcast.h"
#include "state/bundle.h"
#include "storage/database.h"
#include "workflows/definitions.h"

namespace runs {

// Ensures that each open run with work has one owner. A tick each second finds all work in `open_run`; queue entries
// and broadcasts only reduce the delay. The same goes for a process that is on its own: there it resumes the runs that
// the last one left open, and idle runs that were unloaded.
class Dispatcher {
public:
    Dispatcher(storage::Databases& databases, workflows::Definitions& definitions, state::Bundle& state,
               const config::CmdFlag& flag, OwnedRuns& owned, SignalSender& sender);
    ~Dispatcher();

    void Start();
    // Stops claiming runs.
    void Stop();
    // Releases this process's runs at once, so that the next process can claim them, as far as the databases are
    // reachable.
    void FreeAll();

    // How many more runs with "outside" nodes this process should start.
    int FreeSlots() const;
    // Call when a run was stored without an owner, so that a process claims it.
    void HandOver(const Run& run);
    // A signal for this run was committed: applies it in this thread where it can, and then returns the run.
    RunPtr Reach(const OpenRun& open);
    // Runs the next tick early.
    void Poke();

private:
    // The fences of this member's runs that the last tick didn't find in memory, by uid.
    using Missing = std::map<std::string, std::int64_t>;

    // dispatcher_tick.cpp
    void Watch(storage::Database& database, const std::stop_token& stop);
    void FreeLostRuns(storage::Database& database, Missing& missing);
    void FollowClock(storage::Database& database, std::optional<base::SteadyClock::duration>& lead);
    void DeliverSignals(storage::Database& database);
    bool ClaimDueRuns(storage::Database& database, const std::stop_token& stop);
    void ClaimForOtherProjects(storage::Database& database, const std::stop_token& stop);
    void SweepMemory();
    void ReleaseIfIdle(const RunPtr& run, base::SteadyTime since);

    // dispatcher.cpp
    void Notify(const OpenRun& open);
    void PopQueue(const std::stop_token& stop);
    void OnSignalled(std::int64_t owner, const std::string& project, const std::string& uid);
    void TakeUpLater(const std::string& project, const std::string& uid, const std::stop_token& stop);
    RunPtr TakeUp(const std::string& project, const std::string& uid);
    RunPtr Read(storage::Database& database, const OpenRun& open);
    void Resume(const RunPtr& run, const OpenRun& open);
    void EndByRows(storage::Database& database, const OpenRun& open, const std::string& reason);

    storage::Databases& databases_;
    workflows::Definitions& definitions_;
    state::Bundle& state_;
    const config::CmdFlag& flag_;
    OwnedRuns& owned_;
    SignalSender& sender_;
    const int max_claims_;
    bool has_started_ = false;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::uint64_t pokes_ = 0;
    std::atomic<int> posted_claims_ = 0;
    std::atomic<std::uint64_t> resumed_ = 0;  // runs, since the start
    std::set<std::string> claiming_;          // uids that may be this member's without being in memory yet

    base::Workers workers_;
    std::vector<state::Subscription> subscriptions_;
    std::vector<std::jthread> threads_;
    std::optional<base::PeriodicTask> sweep_;
};

}  // namespace runs
