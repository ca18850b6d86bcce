#include "runs/history/fast_log.h"

#include <algorithm>

namespace runs {

constexpr std::size_t kMaxRunsPerWorkflow = 100;

void FastLog::Closed(Run& run) {
    if (!run.IsFast()) return;
    const Execution& record = run.Record();
    const std::lock_guard lock(mutex_);
    Ring& ring = projects_[record.project][record.workflowId];
    if (ring.runs.size() < kMaxRunsPerWorkflow) ring.runs.emplace_back();
    // Overwriting the old entry reuses the memory of its strings.
    FastExecution& entry = ring.runs[ring.next];
    ring.next = (ring.next + 1) % kMaxRunsPerWorkflow;
    entry.workflowId = record.workflowId;
    entry.uid = record.uid;
    entry.name = record.name;
    entry.status = run.status;
    entry.startAt = run.startAt;
    entry.endAt = run.endAt;
    entry.mode = record.mode;
}

accounts::Page<FastExecution> FastLog::GetAllFastExecutionLogCache(const ExecutionFilter& filter) {
    std::vector<FastExecution> found;
    {
        const std::lock_guard lock(mutex_);
        const auto workflows = projects_.find(filter.project);
        if (workflows == projects_.end()) return {};
        for (const auto& [id, ring] : workflows->second)
            if (filter.workflowId == 0 || id == filter.workflowId)
                found.insert(found.end(), ring.runs.begin(), ring.runs.end());
    }
    std::erase_if(found, [&](const FastExecution& run) {
        return (!filter.status.empty() && filter.status != Text(run.status)) ||
               !filter.period.Has(base::TimeText(run.startAt)) || !filter.period.Has(base::TimeText(run.endAt));
    });
    std::ranges::sort(found, std::greater(), [](const FastExecution& run) { return std::tie(run.startAt, run.uid); });
    return accounts::PageOf(found, filter.limit, filter.offset);
}

}  // namespace runs
