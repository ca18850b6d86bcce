#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "storage/database.h"

// The statements on database_lock. A row is a queue of members: the first holds the lock, and a member that has had its
// turn goes to the end, so no process starves.
namespace state {

// The name as the table has it.
std::string LockResource(const std::string& name);

struct LockWish {
    enum class Want {
        Nothing,
        IfFree,
        Turn,  // and a place in the queue until the lock is free
    };
    std::int64_t member = 0;
    Want want = Want::Nothing;
    bool hasHadTurn = false;
    std::string name;
};

struct LockOutcome {
    bool isHeld = false;
    bool isHandedOver = false;  // to another member, who doesn't know yet
};

// Updates the row to what the member wants, and drops dead members. It is idempotent, so it also resolves a commit
// whose outcome is unknown.
LockOutcome SettleLock(storage::Database& database, const std::string& resource, const LockWish& wish);

std::optional<std::int64_t> ReadLockHolder(storage::Database& database, const std::string& resource);

// The resources that are held by this member, or by a dead one.
std::vector<std::string> ReadOwnAndOrphanedLocks(storage::Database& database, std::int64_t member);

}  // namespace state
