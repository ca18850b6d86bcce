/*
 * Fills the shared state with in-memory forms at construction and later swaps members for shared
 * ones in place. Join hands the current broadcast to each member it builds, so a replacement has
 * to come before it.
 */
#include "state/bundle.h"

#include "state/members/database_locks.h"
#include "state/members/leased_membership.h"
#include "state/members/member_asks.h"
#include "state/redis/redis.h"
#include "state/redis/redis_broadcast.h"
#include "state/redis/redis_cache.h"
#include "state/redis/redis_node_list.h"
#include "state/redis/redis_queues.h"
#include "storage/database.h"

namespace state {

// The locks can read the membership's id here because the header declares membership before them.
Bundle::Bundle()
    : cache(MemoryCache()),
      queues(MemoryQueues()),
      broadcast(MemoryBroadcast()),
      nodeList(LocalNodeList()),
      membership(SoleMembership()),
      locks(MemoryLocks(membership->Id())),
      asks(MemoryAsks()) {}

// Defined here because the unique_ptr members need complete types to destroy.
Bundle::~Bundle() = default;

void Bundle::UseRedis(const RedisAddress& address) {
    redis_ = std::make_unique<Redis>(address);
    cache = RedisCache(*redis_);
    queues = RedisQueues(*redis_);
    broadcast = RedisBroadcast(*redis_);
    // The local list isn't dropped: the Redis one takes it over.
    nodeList = RedisNodeList(*redis_, std::move(nodeList));
}

void Bundle::Join(storage::Database& database, std::unique_ptr<storage::Database> own_database, MemberOptions options) {
    membership = LeasedMembership(database, std::move(own_database), *broadcast, std::move(options));
    locks = DatabaseLocks(database, *membership, *broadcast);
    asks = MemberAsks(*membership, *broadcast, redis_.get());
}

}  // namespace state
