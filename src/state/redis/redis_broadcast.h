#pragma once

#include <memory>

#include "state/broadcast.h"

namespace state {

class Redis;

// This process hears its own messages directly, so also while Redis is unreachable. Subscribers hear `missed` when
// their own link is back, and when a process whose messages got lost has its link back.
std::unique_ptr<Broadcast> RedisBroadcast(Redis& redis);

}  // namespace state
