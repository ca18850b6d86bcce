#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace state {

// One process among those that share the database.
struct Member {
    std::int64_t id = 0;  // above 0, and never used again
    int nodeNumber = 0;   // of its uids; no other living member has it
    std::string address;
};

// Who this process is, and who else lives. What a member owns is free as soon as it no longer lives.
class Membership {
public:
    virtual ~Membership() = default;

    // A process that was evicted joins anew with another id and the same node number.
    virtual Member Self() const = 0;
    virtual std::int64_t Id() const = 0;
    // Queries the database on each call; throws when that is unreachable.
    virtual std::vector<Member> Living() = 0;
    // Whether no other member was alive at the last check.
    virtual bool IsAlone() const = 0;

    // How long a member counts as alive without a renewal.
    virtual std::chrono::milliseconds Lease() const = 0;
    // Whether the lease was renewed so recently that nobody can evict this member for a third of a lease.
    virtual bool HasFreshLease() const = 0;
};

// For a process that has its database to itself: whatever an earlier one owned is free. Its lease never
// lapses; the length only sets the times that derive from it.
std::unique_ptr<Membership> SoleMembership(std::chrono::milliseconds lease = std::chrono::seconds(15));

}  // namespace state
