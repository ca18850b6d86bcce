/*
 * Thins out the stored steps of runs that ended in an endless loop. Closed just notes which passes
 * of which node can go; Shorten, called from a background task, takes the notes and deletes the
 * rows in small transactions.
 */
#include "runs/history/endless_runs.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/sleep.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

constexpr int kAtOnce = 1000;

bool IsEndless(const Instance& instance) { return instance.reason && instance.reason->code == "endless"; }

}  // namespace

void EndlessRuns::Closed(Run& run) {
    const std::lock_guard lock(run.mutex);
    // With fewer than 200 steps no node can have passes to spare.
    if (run.IsFast() || run.Instances().size() < 2 * kKept || std::ranges::none_of(run.Instances(), IsEndless)) return;
    const std::lock_guard own_lock(mutex_);
    for (int node = 0; const auto& described : run.Definition().Nodes())
        if (const int end = run.NextIndex(node++) - kKept; end > kKept)
            ended_.push_back({run.Record().project, run.Uid(), described.app->instId, kKept, end});
}

void EndlessRuns::Shorten(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    // Taken out under the lock, so that Closed doesn't wait for the deleting.
    const std::vector<Range> ended = std::exchange(ended_, {});
    lock.unlock();
    for (const Range& passes : ended) Delete(passes, stop);
}

void EndlessRuns::Delete(const Range& passes, const std::stop_token& stop) {
    storage::Database& database = databases_.OfProject(passes.project);
    // A range from 100 to 2350 goes in three steps, beginning at 100, 1100 and 2100.
    for (int begin = passes.begin; begin < passes.end && !stop.stop_requested(); begin += kAtOnce) {
        const auto began = std::chrono::steady_clock::now();
        database.Write(
            [&](storage::Connection& connection) {
                const RunTables tables = TablesOfStoredRun(connection, passes.project, passes.uid);
                tables.Change("delete from " + tables.Instances() +
                                  " where execution_uid=? and node_id=? and `index`>=? and `index`<?",
                              {passes.uid, passes.node, std::int64_t(begin),
                               std::int64_t(std::min(begin + kAtOnce, passes.end))});
            },
            storage::Isolation::ReadCommitted);
        // Rests as long as the delete took, which leaves the database about half of the time to
        // others.
        base::Sleep(std::chrono::steady_clock::now() - began, stop);
    }
}

}  // namespace runs
