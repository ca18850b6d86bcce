#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "runs/history/selection.h"
#include "runs/records/execution.h"
#include "storage/database.h"

namespace runs {

// A run as lists show it.
struct ExecutionItem {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string uid;
    std::string name;
    std::string mode;
    std::string executor;
    std::string status;
    std::string engine;
    std::string startAt;
    std::string endAt;
    base::Time createAt;

    static storage::Layout Table() { return {.table = "execution"}; }
};
BOOST_DESCRIBE_STRUCT(ExecutionItem, (),
                      (id, workflowId, uid, name, mode, executor, status, engine, startAt, endAt, createAt))

struct RecentErrorExecution {
    std::string workflowName;
    std::string errorMsg;
    std::string execTime;
    double duration = 0;  // seconds
};
BOOST_DESCRIBE_STRUCT(RecentErrorExecution, (), (workflowName, errorMsg, execTime, duration))

// The stored runs of a project, as people look through them. With weekly tables, those of this week and the
// last, and those from before the split.
class History {
public:
    explicit History(storage::Databases& databases) : databases_(databases) {}

    // Newest first. With a keyword, the total stops counting at 5,000.
    accounts::Page<ExecutionItem> GetExecutionList(ExecutionFilter filter);

    std::vector<RecentErrorExecution> GetRecentErrorExecutions(const std::string& project, std::int64_t limit);

private:
    storage::Databases& databases_;
};

}  // namespace runs
