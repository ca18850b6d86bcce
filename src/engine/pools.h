#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/workers.h"
#include "engine/fair_workers.h"
#include "workflows/document/node_types.h"

namespace engine {

// The worker threads of one engine. Flow steps have a pool of their own, and so has each name that a node type gives:
// slow nodes never hold up quick ones.
class Pools {
public:
    // At most `max_parallel` nodes work in each named pool that has no size of its own, and in that of the other
    // "outside" nodes.
    Pools(std::string engine, int max_parallel);

    void PostFlow(std::function<void()> job) { flow_.Post(std::move(job)); }
    // Agents wait for the runs that they start. At each depth there are other threads, or those that wait could hold
    // all that they wait for.
    void Post(const workflows::NodeType& type, std::int64_t agent_depth, const std::string& project,
              std::function<void()> job);
    // Slots are the threads for the "outside" nodes that name no pool. The number of free slots is negative when nodes
    // wait for one.
    static bool TakesSlot(const workflows::NodeType& type) { return type.effect == "outside" && type.pool.empty(); }
    int FreeSlots() const { return max_parallel_ - taken_slots_; }
    // Whether the project has fewer than its share of nodes here, so that one more may come though no slot is free.
    bool HasFew(const std::string& project);
    // Waits for running steps and drops queued ones.
    void Stop();

private:
    // Null for flow steps.
    FairWorkers* Of(const workflows::NodeType& type, std::int64_t agent_depth);
    void CountSlot(const std::string& project, int change);

    const std::string engine_;
    const int max_parallel_;
    std::atomic<int> taken_slots_ = 0;
    base::Workers flow_;
    std::mutex mutex_;
    bool stopped_ = false;
    std::map<std::string, int> slots_by_project_;
    std::map<std::string, FairWorkers, std::less<>> named_;  // made on first use
};

}  // namespace engine
