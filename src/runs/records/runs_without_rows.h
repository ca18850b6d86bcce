#pragma once

#include <functional>
#include <map>
#include <span>
#include <stop_token>
#include <string>

#include "runs/records/retention.h"
#include "storage/database.h"

namespace runs {

// Finds the runs that have no row whose deletion would take along what they have left in another table: "fast" ones,
// and those that earlier versions have deleted. The table names them in an indexed column `execution_uid`. Each is
// looked at once.
class RunsWithoutRows {
public:
    explicit RunsWithoutRows(std::string table) : table_(std::move(table)) {}

    // Calls `forget` with some of them at a time, in a transaction. They began at least a day ago: a younger one may
    // still be at work.
    using Forget = std::function<void(storage::Connection&, std::span<const storage::Bound> uids)>;
    void ForgetIn(storage::Database& database, const ExpiredRuns& expired, const Forget& forget,
                  const std::stop_token& stop);

private:
    const std::string table_;
    std::map<std::pair<const storage::Database*, std::string>, std::string>
        passed_;  // by database and ExpiredRuns::Key
};

}  // namespace runs
