#pragma once

#include <memory>

#include "state/asks.h"

namespace state {

class Membership;
class Redis;

// Questions and answers travel by `broadcast`, which never repeats a message. While `redis` is unreachable, and when it
// is null, a question to another member fails at once.
std::unique_ptr<Asks> MemberAsks(Membership& membership, Broadcast& broadcast, const Redis* redis);

}  // namespace state
