#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "runs/history/selection.h"
#include "runs/records/execution.h"
#include "storage/database.h"

namespace runs {

// A stored run as lists show it, and when it was accepted.
struct StoredExecution : ListedExecution {
    base::Time createAt;
};
BOOST_DESCRIBE_STRUCT(StoredExecution, (ListedExecution), (createAt))

// The stored runs of a project, as people look through them. With weekly tables, those of this week and the
// last, and those from before the split.
class History {
public:
    explicit History(storage::Databases& databases) : databases_(databases) {}

    // Newest first. With a keyword, the total stops counting at 5,000. A run that hasn't begun is listed with the time
    // at which it was accepted.
    accounts::Page<ListedExecution> GetExecutionList(ExecutionFilter filter);

    // Of one workflow, or of all for 0.
    std::vector<StoredExecution> GetRecentErrorExecutions(const std::string& project, std::int64_t workflow_id,
                                                          std::int64_t limit);

private:
    storage::Databases& databases_;
};

}  // namespace runs
