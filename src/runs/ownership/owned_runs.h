#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/uid.h"
#include "runs/live/background.h"
#include "runs/live/driver.h"
#include "runs/live/observer.h"
#include "runs/live/run.h"
#include "runs/ownership/runs_in_memory.h"
#include "runs/ownership/signal_sender.h"
#include "runs/ownership/waiters.h"
#include "runs/records/run_signal.h"
#include "runs/saving/run_writer.h"
#include "state/bundle.h"
#include "storage/database.h"

namespace runs {

inline constexpr std::chrono::milliseconds kNoTimeout = std::chrono::years(100);

// The runs that this process has in its memory, from the moment when it takes one up until the run has ended or goes on
// elsewhere. It alone runs their steps and writes their rows.
class OwnedRuns {
public:
    OwnedRuns(storage::Databases& databases, state::Bundle& state, Background& background, SignalSender& sender,
              Waiters& waiters);

    // Call both before any run begins.
    void SetDriver(Driver& driver) { driver_ = &driver; }
    void Observe(Observer& observer) { observers_.Add(observer); }
    Driver& GetDriver() const { return *driver_; }
    const Observers& GetObservers() const { return observers_; }

    // Unique in the installation.
    std::string NewUid() { return uids_.GenerateUid(); }
    void Add(const RunPtr& run) { in_memory_.Add(run); }
    // Null unless it is open here, or ended here a moment ago without leaving a row.
    RunPtr Find(const std::string& uid) const { return in_memory_.Find(uid); }
    std::vector<RunPtr> All() const { return in_memory_.All(); }  // the open ones
    std::size_t Count() const { return in_memory_.Count(); }
    // Forgets those that ended some time ago without leaving a row.
    void ForgetEnded();

    // For the driver. None of these is called under the run's lock.

    // Makes everything durable that has happened to the run, then calls `then`, on any thread; `then` must not block.
    // "fast" runs call it at once.
    void Save(const RunPtr& run, std::function<void()> then = {}) { writer_.Save(run, std::move(then)); }
    // The same, waiting for it. False when the run has another owner by then, or the server ends.
    bool SaveNow(const RunPtr& run, std::chrono::milliseconds timeout = kNoTimeout);
    // Whether nobody can take the run over in the next seconds, so that a node may begin its external effects.
    bool IsSafelyOwned(const Run& run) const;
    // Wakes a waiting instance at this time, unless something else does so earlier.
    void WakeAt(const RunPtr& run, std::size_t instance, const DueTime& due);
    void Wake(const RunPtr& run, std::size_t instance);
    // Runs a queued instance at this moment.
    void PostAt(const RunPtr& run, std::size_t instance, base::SteadyTime moment);
    // The run ends as failed at this moment, unless it has ended by then.
    void AbortAt(const RunPtr& run, base::SteadyTime moment, std::string_view reason);
    // Call when the last instance has ended.
    void Close(const RunPtr& run);
    void NodeRan(Run& run, const Instance& instance);

    // For those who start runs, take them up and tell them what has happened.

    // The first save of new runs of one project, all or none, together with what `also` writes. Throws.
    void SaveFirst(std::span<const RunPtr> runs, const Write& also) { writer_.SaveFirst(runs, also); }
    // Does what these signals say. Those with a number are applied once, however often they are read.
    void Apply(const RunPtr& run, const std::vector<RunSignal>& signals);
    // The same with what lies in the run's database.
    void ApplyStored(const RunPtr& run);
    // Calls back on a worker thread; not at all once the run has left this process's memory.
    void At(const RunPtr& run, base::SteadyTime moment, std::function<void(const RunPtr&)> call);
    // Tells those who wait for the run how it stands, once that is durable.
    void SaveAndAnswer(const RunPtr& run);
    // The run goes on elsewhere, or nowhere until something wakes it: its steps here end, and observers aren't told.
    void Drop(const RunPtr& run);
    // Removes a run that has ended or was dropped. One that leaves no row can still be looked up for a while.
    void Forget(const RunPtr& run, bool keep_a_while = false);
    // Within the transaction that ends a run that was started by a node of another one.
    void EndLink(storage::Connection& connection, const std::string& project, const SubExecution& link, Status end);

    // Tells running steps to end early.
    void Interrupt();
    // Waits for the saves in flight, and drops all runs.
    void End();

private:
    void Closed(const RunPtr& run);

    storage::Databases& databases_;
    state::Bundle& state_;
    Background& background_;
    SignalSender& sender_;
    Waiters& waiters_;
    Driver* driver_ = nullptr;
    Observers observers_;
    base::UidGenerator uids_;
    RunsInMemory in_memory_;
    std::stop_source interrupted_;
    RunWriter writer_;
};

}  // namespace runs
