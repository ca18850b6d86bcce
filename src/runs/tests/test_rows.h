/*
 * Opens test databases with the tables that runs need and fills them with runs of a chosen age.
 * Store puts the time into the uid and the creation time, so that code which finds a run's week by
 * its uid and code which compares dates see the same age.
 */
#pragma once

#include <atomic>
#include <string>

#include "accounts/schema.h"
#include "runs/placement/weekly_tables.h"
#include "runs/records/app_inst.h"
#include "runs/records/execution.h"
#include "runs/records/run_tables.h"
#include "runs/schema.h"
#include "storage/test_database.h"
#include "workflows/schema.h"

namespace runs {

inline std::unique_ptr<storage::Database> OpenWithTables(const storage::TestDatabase& home, bool split,
                                                         int partitions = 0) {
    auto database = home.Open();
    for (const auto& tables : {accounts::Tables(), workflows::Tables(), Tables()}) database->Prepare(tables);
    // Comes after the base tables have been prepared.
    PrepareSplitting(*database, split, partitions);
    return database;
}

// Noon of a Wednesday so many weeks ago, which is in that week whatever the clocks did.
inline base::Time WeeksAgo(int weeks) {
    base::Time moment = base::TimeFromText(base::TimeText(base::Now()).substr(0, 10) + " 12:00:00");
    const Week now = Week::Of(moment);
    while (Week::Of(moment - std::chrono::days(1)) == now) moment -= std::chrono::days(1);
    return moment + std::chrono::days(2) - std::chrono::weeks(weeks);
}

inline std::string UidAt(base::Time moment) {
    static std::atomic<std::int64_t> sequence;
    constexpr std::int64_t kEpoch = 1672502400000;
    // The time since kEpoch sits above the low 22 bits and the counter in them, so runs of the
    // same moment get different uids. A difference of 1 and the counter 3 give 4194304 + 3 =
    // 4194307.
    return std::to_string(((moment.time_since_epoch().count() - kEpoch) << 22) + ++sequence);
}

// A run of an earlier or of this week with one node instance, as the engine leaves them.
struct StoredRun {
    int weeksAgo = 0;
    bool inBase = false;  // from before the split
    Execution row;
    std::int64_t cost = 0;
};

inline std::string Store(storage::Database& database, StoredRun run) {
    const base::Time began = run.weeksAgo == 0 ? base::Now() : WeeksAgo(run.weeksAgo);
    run.row.uid = UidAt(began);
    database.Write([&](storage::Connection& connection) {
        // Week() stands for the base table. The uid still carries the run's real age then.
        const RunTables tables(connection, run.inBase ? Week() : Week::OfRun(run.row.uid));
        Execution row = run.row;
        tables.Insert(row);
        // Finds the row by the id it has after Insert, and replaces the creation time with the
        // chosen one.
        tables.Update<Execution>("create_at=? where id=?", began, row.id);
        AppInst instance{
            .executionUid = row.uid, .nodeId = "a", .project = row.project, .status = row.status, .cost = run.cost};
        tables.Insert(instance);
    });
    return run.row.uid;
}

}  // namespace runs
