#include "runs/records/runs_without_rows.h"

#include <algorithm>
#include <vector>

#include "base/uid.h"
#include "runs/records/run_tables.h"

namespace runs {
namespace {

constexpr std::int64_t kAtOnce = 100;

}  // namespace

void RunsWithoutRows::ForgetIn(storage::Database& database, base::Time before, const Forget& forget,
                               const std::string& project) {
    before = std::min(before, base::Now() - std::chrono::days(1));
    const std::string sql = "select distinct execution_uid from " + table_ + " where execution_uid>? and " +
                            (project.empty() ? "?=''" : "project=?") + " order by execution_uid limit ?";
    std::string& passed = passed_[{&database, project}];
    for (;;) {
        std::string last = passed;
        std::vector<std::string> gone;
        database.Read([&](storage::Connection& connection) {
            for (const std::string& uid : connection.List<std::string>(sql, passed, project, kAtOnce)) {
                // They grow with the time.
                if (base::SnowflakeUidToTime(uid) >= before) return;
                if (!LocateRun(connection, project, uid)) gone.push_back(uid);
                last = uid;
            }
        });
        if (last == passed) return;
        if (!gone.empty())
            database.Write([&](storage::Connection& connection) {
                const std::vector<storage::Bound> uids(gone.begin(), gone.end());
                forget(connection, uids);
            });
        passed = last;
    }
}

}  // namespace runs
