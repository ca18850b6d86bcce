/*
 * Offers a Cache kept in Redis, which `redis` must outlive.
 */
#pragma once

#include <memory>

#include "state/cache.h"

namespace state {

class Redis;

std::unique_ptr<Cache> RedisCache(Redis& redis);

}  // namespace state
