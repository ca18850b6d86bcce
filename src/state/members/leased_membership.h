#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/error.h"
#include "state/members/agreement.h"
#include "state/membership.h"

namespace storage {
class Database;
}

namespace state {

class Broadcast;

// This process can't be a member: its settings differ from the others', or its node number is taken.
class JoinRefused : public base::Error {
public:
    explicit JoinRefused(std::string message) : base::Error(base::codes::kInternal, std::move(message)) {}
};

struct MemberOptions {
    std::chrono::milliseconds lease = std::chrono::seconds(15);
    std::string address;
    // Identifies a resource that only one live process can hold. An earlier member with the same value is therefore
    // dead, and is evicted without waiting for its lease. Empty when there is no such resource.
    std::string folder;
    std::vector<SharedSetting> settings;
    // Called on the renewing thread when joining anew after an eviction is refused. The lease is never fresh again.
    std::function<void(const JoinRefused&)> onRefused;
};

// A member whose row in cluster_member is renewed every fifth of the lease, on a thread of its own and through
// `own_database`, which nobody else uses: a busy pool must not cost the lease. The row is removed at the end. Throws
// JoinRefused.
std::unique_ptr<Membership> LeasedMembership(storage::Database& database,
                                             std::unique_ptr<storage::Database> own_database, Broadcast& broadcast,
                                             MemberOptions options);

}  // namespace state
