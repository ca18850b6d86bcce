#pragma once

#include <array>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "runs/live/run.h"

namespace runs {

// The runs of this process by their uid: all open ones, and the last few that ended without leaving a row.
class RunsInMemory {
public:
    void Add(const RunPtr& run);
    void Remove(const Run& run, bool keep_a_while);
    // Evicts the runs that ended before this moment.
    void Forget(base::Time moment);
    RunPtr Find(const std::string& uid) const;
    std::vector<RunPtr> All() const;  // the open ones
    std::size_t Count() const;

private:
    static constexpr std::size_t kMaxEndedRuns = 16;  // in each shard

    // Many threads begin and end runs all the time: each shard has a lock of its own.
    struct Shard {
        mutable std::mutex mutex;
        std::unordered_map<std::string, RunPtr> open;
        std::deque<RunPtr> ended;
    };

    const Shard& Of(const std::string& uid) const { return shards_[std::hash<std::string>()(uid) % shards_.size()]; }
    Shard& Of(const std::string& uid) { return shards_[std::hash<std::string>()(uid) % shards_.size()]; }

    std::array<Shard, 64> shards_;
};

}  // namespace runs
