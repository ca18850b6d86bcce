#pragma once

#include <chrono>
#include <condition_variable>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/backoff.h"
#include "base/uid.h"
#include "runs/live/background.h"
#include "runs/live/run.h"
#include "runs/saving/changes.h"
#include "storage/database.h"

namespace runs {

// Transactions on the rows of runs lock only the rows that they touch: a process that freezes inside one must not keep
// others from inserting theirs.
inline constexpr storage::Isolation kRunIsolation = storage::Isolation::ReadCommitted;

// Writes what has happened to runs: one transaction at a time for each run, with all changes that have accumulated
// meanwhile.
class RunWriter {
public:
    // Callbacks for what a save may cause. All are called without the run's lock.
    struct Events {
        std::function<void(const RunPtr&)> mustClose;  // its last open instance had to be given up
        std::function<void(const RunPtr&)> fenced;
        std::function<void(const RunPtr&, const std::vector<RunSignal>&)> signalled;
    };
    RunWriter(storage::Databases& databases, base::UidGenerator& uids, Background& background,
              const Observers& observers, Events events);

    // The first save of runs that are being accepted for one project, all or none, in this thread and without a retry:
    // a failure is thrown.
    void SaveFirst(std::span<const RunPtr> runs, const Write& also);
    // Makes everything durable that has happened to the run, then calls `then`, on any thread; `then` must not block.
    // For a run that is dropped it is never called.
    void Save(const RunPtr& run, std::function<void()> then);
    // The same, waiting for it. False when the run is dropped, `stop` is requested or the timeout passes before that.
    bool SaveNow(const RunPtr& run, std::stop_token stop, std::chrono::milliseconds timeout);

    std::size_t CountSaves();  // the saves that are in flight
    void WaitForSaves();

private:
    using ChangesPtr = std::shared_ptr<Changes>;
    struct Tries {
        int failed = 0;
        int refused = 0;  // those of them that were no outage
        base::Backoff backoff{std::chrono::milliseconds(100), std::chrono::seconds(1)};
    };

    ChangesPtr Take(Run& run);
    void Submit(const RunPtr& run, const ChangesPtr& changes, Tries tries);
    void Retry(const RunPtr& run, const ChangesPtr& changes, Tries tries, const std::exception_ptr& thrown);
    void Saved(const RunPtr& run, const ChangesPtr& changes);
    void GiveUp(const RunPtr& run, const Changes& changes, const std::string& words, const base::Reason& reason);

    storage::Databases& databases_;
    base::UidGenerator& uids_;
    Background& background_;
    const Observers& observers_;
    const Events events_;
    const bool is_sqlite_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::size_t saves_ = 0;
};

}  // namespace runs
