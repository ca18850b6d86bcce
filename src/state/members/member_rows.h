#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "state/members/records.h"
#include "storage/database.h"

namespace state {

// The statements on cluster_member. Each locks one row at most, so a process that freezes in one holds up nobody else.
class MemberRows {
public:
    MemberRows(std::unique_ptr<storage::Database> database, std::chrono::milliseconds lease)
        : database_(std::move(database)), lease_(lease) {}

    struct Snapshot {
        std::int64_t now = 0;  // on the database's clock
        std::vector<ClusterMember> members;

        bool HasLapsed(const ClusterMember& member) const { return member.leaseEnd < now; }
    };
    Snapshot Read();

    // Stores the row with a whole lease and returns it with its id. Without `node_number` it gets the next free one in
    // rotation, so that a number which was just given up is the last to be used again. Nothing when none can be had.
    std::optional<ClusterMember> Insert(ClusterMember member, std::optional<int> node_number);
    // False when the member was evicted.
    bool Renew(std::int64_t id);
    // Leaves a member that has renewed since `seen` was read, or is renewing now.
    bool Evict(const ClusterMember& seen);
    void Remove(std::int64_t id);

private:
    // Reads too use the one connection that writes.
    template <class Work>
    auto Transact(Work&& work) {
        return database_->Write(work, storage::Isolation::ReadCommitted);
    }

    const std::unique_ptr<storage::Database> database_;
    const std::chrono::milliseconds lease_;
};

}  // namespace state
