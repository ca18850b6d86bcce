/*
 * Keeps open runs in maps by uid and recently ended ones in queues, split into shards that each
 * have their own lock. A run enters through Add; Remove either lets go of it or moves it to its
 * shard's queue, which is bounded in length and which Forget clears by age. Find looks at both,
 * whereas All and Count see only the open runs.
 */
#include "runs/ownership/runs_in_memory.h"

#include <algorithm>

namespace runs {

void RunsInMemory::Add(const RunPtr& run) {
    Shard& shard = Of(run->Uid());
    const std::lock_guard lock(shard.mutex);
    // Does nothing if the uid is already present: the earlier object stays.
    shard.open.emplace(run->Uid(), run);
}

void RunsInMemory::Remove(const Run& run, bool keep_a_while) {
    RunPtr last;  // destroyed outside the lock
    Shard& shard = Of(run.Uid());
    const std::lock_guard lock(shard.mutex);
    const auto found = shard.open.find(run.Uid());
    // A run that was dropped and taken up again is another object.
    if (found == shard.open.end() || found->second.get() != &run) return;
    if (keep_a_while) {
        shard.ended.push_back(std::move(found->second));
        if (shard.ended.size() > kMaxEndedRuns) {
            last = std::move(shard.ended.front());
            shard.ended.pop_front();
        }
    } else {
        last = std::move(found->second);
    }
    shard.open.erase(found);
}

void RunsInMemory::Forget(base::Time moment) {
    for (Shard& shard : shards_) {
        std::vector<RunPtr> old;  // destroyed outside the lock
        const std::lock_guard lock(shard.mutex);
        // The queue is in the order of removal, so the search stops at the first run that ended
        // recently enough. An older one behind it goes in a later call.
        while (!shard.ended.empty() && shard.ended.front()->endAt < moment) {
            old.push_back(std::move(shard.ended.front()));
            shard.ended.pop_front();
        }
    }
}

RunPtr RunsInMemory::Find(const std::string& uid) const {
    const Shard& shard = Of(uid);
    const std::lock_guard lock(shard.mutex);
    // An open run comes before an ended one with the same uid.
    if (const auto found = shard.open.find(uid); found != shard.open.end()) return found->second;
    const auto ended = std::ranges::find_if(shard.ended, [&](const RunPtr& run) { return run->Uid() == uid; });
    return ended == shard.ended.end() ? nullptr : *ended;
}

std::vector<RunPtr> RunsInMemory::All() const {
    std::vector<RunPtr> all;
    for (const Shard& shard : shards_) {
        // Shards are locked one after another, so runs that come or go meanwhile may or may not be
        // in the result.
        const std::lock_guard lock(shard.mutex);
        for (const auto& [uid, run] : shard.open) all.push_back(run);
    }
    return all;
}

std::size_t RunsInMemory::Count() const {
    std::size_t count = 0;
    for (const Shard& shard : shards_) {
        const std::lock_guard lock(shard.mutex);
        count += shard.open.size();
    }
    return count;
}

}  // namespace runs
