#include "state/bundle.h"

#include "state/asks.h"
#include "state/broadcast.h"
#include "state/cache.h"
#include "state/locks.h"
#include "state/membership.h"
#include "state/queues.h"

namespace state {

Bundle::Bundle()
    : membership(SoleMembership()),
      cache(MemoryCache()),
      broadcast(MemoryBroadcast()),
      locks(MemoryLocks()),
      queues(MemoryQueues()),
      asks(MemoryAsks()) {}

Bundle::~Bundle() = default;

}  // namespace state
