#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "accounts/page.h"
#include "runs/runs.h"

namespace runs {

// A "fast" run that has ended, as lists show it.
struct FastExecution {
    std::int64_t workflowId = 0;
    std::string uid;
    std::string name;
    Status status = Status::Done;
    base::Time startAt;
    base::Time endAt;
};

// Remembers the latest 100 "fast" runs of each workflow, since most of them leave no row.
class FastLog final : public Observer {
public:
    void Closed(Run& run) override;

    // Newest first. `workflow_id` 0 means all workflows of the project, an empty text any status or time. Times are
    // compared as text: "2025-03-09 10:00:00.000".
    accounts::Page<FastExecution> GetAllFastExecutionLogCache(const std::string& project, std::int64_t workflow_id,
                                                              std::int64_t limit, std::int64_t offset,
                                                              const std::string& status, const std::string& start_from,
                                                              const std::string& end_to);

private:
    // The oldest entry stands at `next` once all places are taken.
    struct Ring {
        std::vector<FastExecution> runs;
        std::size_t next = 0;
    };

    std::mutex mutex_;
    std::unordered_map<std::string, std::unordered_map<std::int64_t, Ring>> projects_;
};

}  // namespace runs
