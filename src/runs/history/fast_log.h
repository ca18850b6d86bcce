#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "accounts/page.h"
#include "runs/history/selection.h"
#include "runs/records/execution.h"
#include "runs/runs.h"
#include "state/cache.h"
#include "storage/database.h"

namespace runs {

// Keeps the latest 100 "fast" runs of each workflow, since most of them leave no row. A run only writes to memory;
// `Flush` copies new entries to the shared cache, through which the other processes see them.
class FastLog final : public Observer {
public:
    explicit FastLog(state::Cache& cache) : cache_(cache) {}
    ~FastLog() override { Flush(); }

    void Closed(Run& run) override;
    // What the cache doesn't take goes with the next call.
    void Flush();
    // Lets go of the runs of workflows that are deleted.
    void ForgetDeleted(storage::Database& main);

    // Newest first. The filter's keyword doesn't count. While the cache is unreachable, only this process's runs.
    accounts::Page<ListedExecution> GetAllFastExecutionLogCache(const ExecutionFilter& filter);

private:
    // A ring buffer: once it is full, the oldest entry is at `next`.
    struct Ring {
        std::vector<ListedExecution> runs;
        std::size_t next = 0;
        std::size_t unsent = 0;  // so many of the newest
    };
    struct Unsent {
        std::string project;
        std::int64_t workflowId;
        std::vector<ListedExecution> runs;
    };

    void AddUnsent(Ring& ring, const std::string& project, std::int64_t workflow_id, std::size_t count);
    std::vector<Unsent> TakeUnsent();
    std::vector<ListedExecution> ReadOwn(const ExecutionFilter& filter);

    state::Cache& cache_;
    std::mutex mutex_;
    std::unordered_map<std::string, std::unordered_map<std::int64_t, Ring>> projects_;
    std::vector<Unsent> unsent_;  // names the rings that have any
};

}  // namespace runs
