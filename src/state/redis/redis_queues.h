#pragma once

#include <memory>

#include "state/queues.h"

namespace state {

class Redis;

// Each queue is the list of its full name. Those of the "fast" engine stay in this process.
std::unique_ptr<Queues> RedisQueues(Redis& redis);

}  // namespace state
