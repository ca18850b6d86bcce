#pragma once

#include <memory>

#include "state/node_list.h"

namespace state {

class Redis;

// Every process writes the machines of `own` into Redis each 10 s. One that stops doing so drops out of the list.
std::unique_ptr<NodeList> RedisNodeList(Redis& redis, std::unique_ptr<NodeList> own);

}  // namespace state
