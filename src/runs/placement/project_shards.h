#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "runs/placement/shard_list.h"
#include "state/cache.h"
#include "storage/database.h"

namespace runs {

// The shard that a project was given, permanently. A row of the main database.
struct ProjectShard {
    std::int64_t id = 0;
    std::string project;
    std::string shard;  // its name, or kMainShard
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ProjectShard, (), (id, project, shard, createAt))

// 32-bit FNV-1a.
std::uint32_t HashOfProject(std::string_view project);

// Throws Error, which says what to fix, when a project was given a shard that is not among these: going on without it
// would put the project's new runs elsewhere and leave its open ones behind.
void RequireRecordedShards(storage::Database& main, const std::vector<Shard>& shards);

// Gives each project a database when it is first asked for: the main one if it has runs there, else the shard that the
// operator has named under "owner_sharding_<project>", else the one that its hash picks. From then on the row decides,
// and the key only mirrors it. While the key can't be read, a project without a database gets storage::Unavailable.
class ProjectShards final : public storage::Shards {
public:
    // One database for each shard; none for a shard that is the main database under another name.
    ProjectShards(storage::Database& main, std::vector<Shard> shards,
                  std::vector<std::unique_ptr<storage::Database>> databases, state::Cache& cache);

    storage::Database& OfProject(const std::string& project) override;
    std::vector<storage::Database*> All() override;

private:
    std::string Choose(const std::string& project);
    std::string Record(const std::string& project, const std::string& shard);
    void Mirror(const std::string& project, const std::string& shard);
    storage::Database& Named(const std::string& shard, const std::string& project) const;
    storage::Database& Remember(const std::string& project, const std::string& shard);

    storage::Database& main_;
    const std::vector<Shard> shards_;
    const std::vector<std::unique_ptr<storage::Database>> databases_;
    state::Cache& cache_;
    std::shared_mutex mutex_;
    std::unordered_map<std::string, storage::Database*> by_project_;
};

}  // namespace runs
