/*
 * Walks the distinct uids of a table in ascending order, a batch at a time, and hands those
 * without a run's row to `forget`. Each batch is read first and written afterwards, and the last
 * uid looked at is kept per database and key, so a later call goes on from there.
 */
#include "runs/records/runs_without_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/uid.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

constexpr int kAtOnce = 100;

}  // namespace

void RunsWithoutRows::ForgetIn(storage::Database& database, const ExpiredRuns& expired, const Forget& forget,
                               const std::stop_token& stop) {
    const base::Time before = std::min(expired.before, base::Now() - std::chrono::days(1));
    std::string& passed = passed_[{&database, expired.Key()}];
    while (!stop.stop_requested()) {
        std::string last = passed;
        std::vector<std::string> gone;
        database.Read([&](storage::Connection& connection) {
            WhereClause where = expired.Where();
            where.Add("execution_uid>?", {passed});
            const auto rows = connection.Run(fmt::format("select distinct execution_uid from {} {} order by "
                                                         "execution_uid limit {}",
                                                         table_, where.sql, kAtOnce),
                                             where.values);
            while (rows->Next()) {
                // Leaves only the read: what was gathered before this uid is still forgotten
                // below.
                const std::string uid = rows->Text(0);
                // They grow with the time.
                if (base::SnowflakeUidToTime(uid) >= before) return;
                if (!LocateRun(connection, expired.project, uid)) gone.push_back(uid);
                last = uid;
            }
        });
        // Nothing new was passed, so the end or the age limit is reached.
        if (last == passed) return;
        if (!gone.empty())
            database.Write([&](storage::Connection& connection) {
                const std::vector<storage::Bound> uids(gone.begin(), gone.end());
                forget(connection, uids);
            });
        // Moved on only after the write, so a batch whose write throws is looked at again.
        passed = last;
    }
}

}  // namespace runs
