/*
 * Keeps the rows by which processes know of each other: inserted with a lease, renewed by moving
 * its end, and deleted on leaving or eviction. Times come from the database's clock, so processes
 * whose own clocks differ agree on when a lease ends. The unique index on node_number decides who
 * gets a number.
 */
#include "state/members/member_rows.h"

#include <random>

namespace state {
namespace {

constexpr int kNodeNumbers = 1024;

std::int64_t DatabaseNow(storage::Connection& connection) {
    return connection.Value<std::int64_t>("select timestampdiff(microsecond, '1970-01-01', utc_timestamp(6)) div 1000")
        .value();
}

bool TakeNodeNumber(storage::Connection& connection, ClusterMember& member, int number) {
    try {
        connection.Update<ClusterMember>("node_number=? where id=?", number, member.id);
    } catch (const storage::DuplicateKey&) {
        // MySQL undoes only the failed statement, so the transaction goes on and another number
        // can be tried.
        return false;
    }
    member.nodeNumber = number;
    return true;
}

}  // namespace

MemberRows::Snapshot MemberRows::Read() {
    return Transact([](storage::Connection& connection) {
        // The clock is read before the rows, so a lease renewed in between can't look lapsed.
        return Snapshot{DatabaseNow(connection), connection.Select<ClusterMember>("order by id")};
    });
}

std::optional<ClusterMember> MemberRows::Insert(ClusterMember member, std::optional<int> node_number) {
    return Transact([&](storage::Connection& connection) -> std::optional<ClusterMember> {
        // The rotation follows the id, so until that is known the row has a number that is nobody's.
        member.id = 0;
        // Between -1 and -1073741824, so it can't collide with the numbers 0 to 1023 of the
        // rotation.
        member.nodeNumber = -1 - static_cast<int>(std::random_device()() >> 2);
        member.leaseEnd = DatabaseNow(connection) + lease_.count();
        connection.Insert(member);
        if (node_number && TakeNodeNumber(connection, member, *node_number)) return member;
        // Id 2050 starts at 2050 % 1024 = 2, then tries 3, 4 and so on, past 1023 to 0. A
        // requested number that is taken gets no substitute.
        for (int step = 0; !node_number && step < kNodeNumbers; ++step)
            if (TakeNodeNumber(connection, member, static_cast<int>((member.id + step) % kNodeNumbers))) return member;
        // The transaction still commits, so the row without a proper number has to go.
        connection.Delete<ClusterMember>("where id=?", member.id);
        return std::nullopt;
    });
}

bool MemberRows::Renew(std::int64_t id) {
    return Transact([&](storage::Connection& connection) {
        return connection.Update<ClusterMember>("lease_end=? where id=?", DatabaseNow(connection) + lease_.count(),
                                                id) == 1;
    });
}

bool MemberRows::Evict(const ClusterMember& seen) {
    return Transact([&](storage::Connection& connection) {
        // A renewal changes lease_end, and one under way holds the row's lock, which is skipped
        // rather than awaited. The lock taken here lasts until the deletion. Whether the lease has
        // lapsed is for the caller to check.
        return connection.Find<ClusterMember>("where id=? and lease_end=? for update skip locked", seen.id,
                                              seen.leaseEnd) &&
               connection.Delete<ClusterMember>("where id=?", seen.id) == 1;
    });
}

void MemberRows::Remove(std::int64_t id) {
    Transact([&](storage::Connection& connection) { connection.Delete<ClusterMember>("where id=?", id); });
}

}  // namespace state
