/*
 * Reads the operator's shard list from the cache and turns it into Shard values. Decode parses the
 * JSON, then each entry is checked for its name and against those accepted before it, and
 * AddressOf parses its DSN last. The first wrong entry ends the work through ThrowWrong, so a
 * caller gets the whole list or none of it.
 */
#include "runs/placement/shard_list.h"

#include <fmt/format.h>

#include "base/json/json.h"
#include "storage/mysql/dsn.h"

namespace runs {
namespace {

// Equals the length that ShardName::Table gives the column in which the name is stored.
constexpr std::size_t kMaxNameLength = 100;

struct Sharding {
    std::int64_t index = 0;
    std::string name;
    std::string dsn;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static constexpr json::KeyName kJsonNames[] = {{"dsn", "DSN"}};
};
BOOST_DESCRIBE_STRUCT(Sharding, (), (index, name, dsn))

[[noreturn]] void ThrowWrong(std::string_view what) {
    base::ThrowInvalid(fmt::format("The Redis key \"sharding_dsn\" is wrong: {}", what));
}

std::vector<Sharding> Decode(const std::string& text) try {
    return json::To<std::vector<Sharding>>(json::Parse(text));
} catch (const base::Error&) {  // its message may quote the text
    ThrowWrong(R"(it must be a JSON array of objects with "Index" (a number), "Name" and "DSN")");
}

storage::MysqlAddress AddressOf(const Sharding& entry) try {
    return storage::ParseDsn(entry.dsn);
} catch (const base::Error& error) {
    ThrowWrong(fmt::format("shard \"{}\": {}", entry.name, error.what()));
}

}  // namespace

std::vector<Shard> GetAllShardingDSN(state::Cache& cache) {
    const std::string text = cache.GetCacheValueString("sharding_dsn").value_or("");
    if (text.empty()) return {};
    std::vector<Shard> shards;
    for (const Sharding& entry : Decode(text)) {
        if (entry.name.empty() || entry.name.size() > kMaxNameLength || entry.name == kMainShard)
            ThrowWrong(fmt::format("every shard needs a \"Name\" of at most {} characters other than \"{}\"",
                                   kMaxNameLength, kMainShard));
        // Two shards with one index would make the pick by hash ambiguous: after indexes 0 and 1,
        // another 1 is refused.
        for (const Shard& other : shards)
            if (other.name == entry.name || other.index == entry.index)
                ThrowWrong(fmt::format(R"("{}" and "{}" have the same "Name" or "Index")", other.name, entry.name));
        shards.push_back({.index = entry.index, .name = entry.name, .address = AddressOf(entry)});
    }
    return shards;
}

}  // namespace runs
