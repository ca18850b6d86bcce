#pragma once

#include <memory>

#include "state/locks.h"

namespace storage {
class Database;
}

namespace state {

class Broadcast;
class Membership;

// Locks as rows of database_lock, valid while their member is alive. Waiters are served in order within a process, and
// round-robin between processes. A release doesn't wait for the database, and is retried during an outage.
std::unique_ptr<Locks> DatabaseLocks(storage::Database& database, Membership& membership, Broadcast& broadcast);

}  // namespace state
