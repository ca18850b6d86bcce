#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/uid.h"
#include "runs/live/background.h"
#include "runs/live/changes.h"
#include "runs/live/run.h"
#include "storage/database.h"

namespace runs {

// Writes what has happened to runs: one transaction at a time for each run, with everything that has gathered
// meanwhile.
class RunWriter {
public:
    // `close` ends a run whose last open instance had to be given up.
    RunWriter(storage::Databases& databases, base::UidGenerator& uids, Background& background,
              std::function<void(const RunPtr&)> close)
        : databases_(databases), uids_(uids), background_(background), close_(std::move(close)) {}

    // Makes everything durable that has happened to the run, then calls `then`, on any thread; it only hands work on.
    void Save(const RunPtr& run, std::function<void()> then);
    // The same, waiting for it. False when the server ends before that.
    bool SaveNow(const RunPtr& run);

    std::size_t CountSaves();  // on their way to the database
    void WaitForSaves();

private:
    using ChangesPtr = std::shared_ptr<Changes>;

    struct Tries {
        int failed = 0;
        int refused = 0;  // those of them that were no outage
    };

    void Write(const RunPtr& run);
    void Submit(const RunPtr& run, const ChangesPtr& changes, Tries tries);
    void Retry(const RunPtr& run, const ChangesPtr& changes, Tries tries, const std::exception_ptr& thrown);
    void Saved(const RunPtr& run, const ChangesPtr& changes);
    void GiveUp(const RunPtr& run, const Changes& changes, const std::string& reason);

    storage::Databases& databases_;
    base::UidGenerator& uids_;
    Background& background_;
    const std::function<void(const RunPtr&)> close_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::size_t saves_ = 0;
};

}  // namespace runs
