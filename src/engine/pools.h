#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/workers.h"
#include "workflows/node_types.h"

namespace engine {

// The worker threads of one engine. Flow steps have a pool of their own, and so has each name that a node type gives:
// slow nodes never hold up quick ones.
class Pools {
public:
    // At most `max_parallel` nodes work in each named pool, and in that of the other "outside" nodes.
    Pools(std::string engine, int max_parallel);

    base::Workers& Flow() { return flow_; }
    base::Workers& Of(const workflows::NodeType& type);
    // Finishes what runs and drops what is queued.
    void Stop();

private:
    const std::string engine_;
    const int max_parallel_;
    base::Workers flow_;
    std::mutex mutex_;
    bool stopped_ = false;
    std::map<std::string, base::Workers, std::less<>> named_;  // made on first use
};

}  // namespace engine
