#include "runs/fast_log.h"

#include <algorithm>

namespace runs {

constexpr std::size_t kKept = 100;

void FastLog::Closed(Run& run) {
    if (!run.IsFast()) return;
    const Execution& about = run.About();
    const std::lock_guard lock(mutex_);
    Ring& ring = projects_[about.project][about.workflowId];
    if (ring.runs.size() < kKept) ring.runs.emplace_back();
    // The old entry's texts lend their memory.
    FastExecution& entry = ring.runs[ring.next];
    ring.next = (ring.next + 1) % kKept;
    entry.workflowId = about.workflowId;
    entry.uid = about.uid;
    entry.name = about.name;
    entry.status = run.status;
    entry.startAt = run.startAt;
    entry.endAt = run.endAt;
}

accounts::Page<FastExecution> FastLog::GetAllFastExecutionLogCache(const std::string& project, std::int64_t workflow_id,
                                                                   std::int64_t limit, std::int64_t offset,
                                                                   const std::string& status,
                                                                   const std::string& start_from,
                                                                   const std::string& end_to) {
    std::vector<FastExecution> found;
    {
        const std::lock_guard lock(mutex_);
        const auto workflows = projects_.find(project);
        if (workflows == projects_.end()) return {};
        for (const auto& [id, ring] : workflows->second)
            if (workflow_id == 0 || id == workflow_id) found.insert(found.end(), ring.runs.begin(), ring.runs.end());
    }
    std::erase_if(found, [&](const FastExecution& run) {
        return (!status.empty() && status != Text(run.status)) ||
               (!start_from.empty() && base::TimeText(run.startAt) < start_from) ||
               (!end_to.empty() && base::TimeText(run.endAt) > end_to);
    });
    std::ranges::sort(found, std::greater(), [](const FastExecution& run) { return std::pair(run.startAt, run.uid); });

    accounts::Page<FastExecution> page{.total = static_cast<std::int64_t>(found.size())};
    const std::int64_t first = std::min(accounts::PageOffset(offset), page.total);
    const std::int64_t last = std::min(page.total - first, accounts::PageLimit(limit)) + first;
    page.list.assign(found.begin() + first, found.begin() + last);
    return page;
}

}  // namespace runs
