#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "accounts/page.h"
#include "runs/history/selection.h"
#include "runs/live/runs.h"

namespace runs {

// A "fast" run that has ended, as lists show it.
struct FastExecution {
    std::int64_t workflowId = 0;
    std::string uid;
    std::string name;
    Status status = Status::Done;
    base::Time startAt;
    base::Time endAt;
    std::string mode;
};

// Remembers the latest 100 "fast" runs of each workflow, since most of them leave no row.
class FastLog final : public Observer {
public:
    void Closed(Run& run) override;

    // Newest first. Those that began and ended within the filter's period; its keyword doesn't count.
    accounts::Page<FastExecution> GetAllFastExecutionLogCache(const ExecutionFilter& filter);

private:
    // A ring buffer: once it is full, the oldest entry is at `next`.
    struct Ring {
        std::vector<FastExecution> runs;
        std::size_t next = 0;
    };

    std::mutex mutex_;
    std::unordered_map<std::string, std::unordered_map<std::int64_t, Ring>> projects_;
};

}  // namespace runs
