#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "storage/database.h"

// The statements on database_lock. A row is a line of members: the first holds the lock, and whoever has had his turn
// goes to the end, so no process starves.
namespace state {

// The name as the table has it.
std::string LockResource(const std::string& name);

struct LockWish {
    enum class Want {
        Nothing,
        IfFree,
        Turn,  // and a place in the line until it comes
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

// Makes the row say what the member wishes, and drops members that no longer live. Repeating it does no harm, so it
// also settles an unclear commit.
LockOutcome SettleLock(storage::Database& database, const std::string& resource, const LockWish& wish);

std::optional<std::int64_t> ReadLockHolder(storage::Database& database, const std::string& resource);

// The resources that stand in the name of this member, or of one that no longer lives.
std::vector<std::string> ReadOwnAndOrphanedLocks(storage::Database& database, std::int64_t member);

}  // namespace state
