#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "state/cache.h"
#include "storage/database.h"

namespace runs {

// What stands for the main database wherever a shard's name may stand.
inline constexpr std::string_view kMainShard = "default";

struct Shard {
    std::int64_t index = 0;  // the projects that hash to this number come here
    std::string name;
    storage::MysqlAddress address;
};

// The operator's list under "sharding_dsn"; empty when the key is missing. Throws Error for a list that can't be right;
// its message says what to fix and never holds a password.
std::vector<Shard> GetAllShardingDSN(state::Cache& cache);

}  // namespace runs
