#pragma once

#include <cstdint>
#include <string>

#include "storage/database.h"

namespace runs {

// A name under which this database has been listed as a shard.
struct ShardName {
    std::int64_t id = 0;
    std::string name;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ShardName, (), (id, name))

// Writes the shard's name into its database. Throws Error, which says what to fix, when projects were given that shard
// while it was another database: their runs would vanish, and the clean-up would delete what those runs need.
void ClaimShardName(storage::Database& main, storage::Database& database, const std::string& name);

}  // namespace runs
