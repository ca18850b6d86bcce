#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/time.h"
#include "storage/record.h"

namespace state {

// A process that lives, or has not been evicted yet.
struct ClusterMember {
    std::int64_t id = 0;
    int nodeNumber = 0;
    std::string address;
    std::string folder;         // see MemberOptions
    std::string settings;       // see Agreement
    std::int64_t leaseEnd = 0;  // milliseconds since 1970 on the database's clock
    base::Time createAt;

    static storage::Layout Table() {
        return {.table = "cluster_member",
                .lengths = {{"address", 64}, {"folder", 64}},
                .indexes = {storage::Unique("cluster_member_uniq", {"node_number"})}};
    }
};
BOOST_DESCRIBE_STRUCT(ClusterMember, (), (id, nodeNumber, address, folder, settings, leaseEnd, createAt))

// A named lock. It is its member's for as long as that has a row in cluster_member.
struct DatabaseLock {
    std::int64_t id = 0;
    std::string resource;     // the name, or the digest of a long one
    std::string description;  // the name's beginning, for people who look at the table
    std::int64_t member = 0;
    std::string waiting;  // the members whose turn comes next, as a JSON array
    base::Time createAt;

    static constexpr int kResourceLength = 32;
    static constexpr int kDescriptionLength = 200;
    static storage::Layout Table() {
        return {.table = "database_lock",
                .lengths = {{"resource", kResourceLength}, {"description", kDescriptionLength}},
                .indexes = {storage::Unique("database_lock_uniq", {"resource"})}};
    }
};
BOOST_DESCRIBE_STRUCT(DatabaseLock, (), (id, resource, description, member, waiting, createAt))

// They lie in the main database, and only on MySQL.
inline std::vector<storage::Table> MemberTables() {
    return {storage::TableOf<ClusterMember>(), storage::TableOf<DatabaseLock>()};
}

}  // namespace state
