#pragma once

#include <memory>

namespace storage {
class Database;
}

namespace state {

class Asks;
class Broadcast;
class Cache;
class Locks;
class Membership;
class NodeList;
class Queues;
class Redis;
struct MemberOptions;
struct RedisAddress;

// What the processes of an installation share. Only the server chooses the implementations; nobody else asks for the
// mode.
struct Bundle {
    // Uses the in-memory implementations, for a single process.
    Bundle();
    ~Bundle();

    // These two switch to shared implementations, in this order and before anything uses the bundle. The first throws
    // Unavailable; for the second see LeasedMembership.
    void UseRedis(const RedisAddress& address);
    void Join(storage::Database& database, std::unique_ptr<storage::Database> own_database, MemberOptions options);

private:
    std::unique_ptr<Redis> redis_;  // first, so that it ends last

public:
    std::unique_ptr<Cache> cache;
    std::unique_ptr<Queues> queues;
    std::unique_ptr<Broadcast> broadcast;
    std::unique_ptr<NodeList> nodeList;
    std::unique_ptr<Membership> membership;
    std::unique_ptr<Locks> locks;
    std::unique_ptr<Asks> asks;
};

}  // namespace state
