#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <span>
#include <stop_token>
#include <string>
#include <tuple>
#include <vector>

#include "accounts/data_owners.h"
#include "runs/records/retention.h"
#include "runs/records/week.h"
#include "storage/database.h"

namespace runs {

struct EndedRun {
    std::int64_t id = 0;  // of its row
    accounts::OldRun run;
    base::Time end;
};

// Deletes old runs with everything that belongs to them, a few at a time, so that new runs never wait for it. Open runs
// stay, however old they are, and so do those from which they came. An unreachable database is skipped until the next
// round.
class Purge {
public:
    // `data` is what others keep of runs; null if nobody does.
    explicit Purge(storage::Databases& databases, accounts::DataOwners* data = nullptr)
        : databases_(databases), data_(data), retention_(databases) {}

    // Deletes everything that is due, now and then every minute. One process of an installation does this.
    void Run(const std::stop_token& stop);

    // The runs of the project that ended more than this many days ago. A text that is no number deletes nothing.
    void DeleteExecutionByDays(const std::string& project, const std::string& days, const std::stop_token& stop = {});
    // All that have ended in a deleted project. Its words leave the search index at once, whatever that costs.
    void DeleteExecutionOf(const std::string& project, const std::stop_token& stop);
    // Deletes all runs of all projects that have ended until now. Returns when they are gone, or after a few seconds
    // while the work goes on, in whichever process does it. Throws Unavailable when a database was unreachable; the
    // others are emptied.
    void DeleteAllExecution();
    // Deletes the versions of deleted workflows that no run refers to. A run that is being stored while its workflow is
    // deleted may still need them, so they go only when two consecutive calls find them unused.
    void DeleteUnusedVersions();
    // Deletes, after a day, the links from "fast" runs to their children: such a parent has no row whose deletion would
    // remove them.
    void DeleteLooseLinks(const std::stop_token& stop = {});

private:
    void Round(const std::stop_token& stop);
    void DeleteMarked(storage::Database& database, const std::stop_token& stop);
    void DeleteExpired(const ExpiredRuns& expired, const std::stop_token& stop);
    void DeleteUpTo(storage::Database& database, Week week, const ExpiredRuns& expired, std::int64_t newest,
                    const std::stop_token& stop);
    void DeleteRuns(storage::Database& database, Week week, const std::string& project, std::span<const EndedRun> ended,
                    const std::stop_token& stop);
    void DeleteLooseLinks(storage::Database& database, const std::stop_token& stop);
    bool HasNewMark();
    void MergeSearchIndex(const std::stop_token& stop);
    void Rest(std::chrono::steady_clock::duration time, const std::stop_token& stop);

    storage::Databases& databases_;
    accounts::DataOwners* const data_;
    Retention retention_;
    // By ExpiredRuns::Key and kBlockRows: where runs had to stay, none of them ended before this, or is to be looked at
    // again. So each round reads only the blocks in which one may be due.
    std::map<std::tuple<const storage::Database*, Week, std::string>, std::map<std::int64_t, base::Time>> first_ends_;
    std::set<std::int64_t> unused_;  // workflows whose versions the last call found unused
    std::map<const storage::Database*, std::int64_t> last_links_;  // that were looked at
    std::int64_t removed_words_ = 0;                               // so many runs' since the search index was merged
    bool is_merged_ = false;  // by this process; who knows what earlier ones have left

    std::mutex mutex_;
    std::condition_variable_any marked_;
    bool has_new_mark_ = false;
};

}  // namespace runs
