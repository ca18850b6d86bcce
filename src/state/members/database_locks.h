#pragma once

#include <memory>

#include "state/locks.h"

namespace storage {
class Database;
}

namespace state {

class Broadcast;
class Membership;

// Locks as rows of database_lock, valid while their member lives. Within a process waiters come in their order; between
// processes the lock goes round. Giving one back doesn't wait for the database, and is repeated through an outage.
std::unique_ptr<Locks> DatabaseLocks(storage::Database& database, Membership& membership, Broadcast& broadcast);

}  // namespace state
