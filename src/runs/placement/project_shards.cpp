/*
 * Maps each project to the database that holds its runs and keeps that choice permanent. OfProject
 * looks in by_project_, then in the project_shard rows of the main database, and only then lets
 * Choose pick; Record stores the pick, Mirror copies it to the cache, and Remember fills the map.
 * Since a row may come from another process, the recorded shard wins over the one chosen here. The
 * map is guarded by mutex_, while the lists of shards and databases are fixed at construction.
 */
#include "runs/placement/project_shards.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>

#include "base/log/log.h"
#include "runs/records/run_tables.h"
#include "state/unavailable.h"
#include "storage/scope.h"

namespace runs {
namespace {

std::string KeyOf(const std::string& project) { return "owner_sharding_" + project; }

// Looks at open_run first and goes through the weekly execution tables only if the project has
// nothing there.
bool HasRuns(storage::Connection& connection, const std::string& project) {
    const auto any_row = [&](const std::string& table) {
        return connection.Value<std::int64_t>("select 1 from " + table + " where project=? limit 1", project);
    };
    return any_row("open_run") || FindInWeeks(connection, StoredWeeks(connection), {},
                                              [&](const RunTables& tables) { return any_row(tables.Executions()); });
}

}  // namespace

std::uint32_t HashOfProject(std::string_view project) {
    std::uint32_t hash = 2166136261;
    // The byte must be unsigned: a negative char would be sign-extended and flip the upper bits
    // too. The product wraps modulo 2^32, and an empty project keeps the start value 2166136261.
    for (const unsigned char byte : project) hash = (hash ^ byte) * 16777619;
    return hash;
}

void RequireRecordedShards(storage::Database& main, const std::vector<Shard>& shards) {
    const auto recorded = main.Read([](storage::Connection& connection) {
        return connection.List<std::string>("select distinct shard from project_shard where shard<>?", kMainShard);
    });
    for (const std::string& name : recorded)
        if (std::ranges::find(shards, name, &Shard::name) == shards.end())
            base::ThrowInvalid(
                fmt::format("Projects have their runs in the shard \"{}\": set EnableSharding and Mode "
                            "\"cluster\", and list that shard in the Redis key \"sharding_dsn\"",
                            name));
}

ProjectShards::ProjectShards(storage::Database& main, std::vector<Shard> shards,
                             std::vector<std::unique_ptr<storage::Database>> databases, state::Cache& cache)
    : main_(main), shards_(std::move(shards)), databases_(std::move(databases)), cache_(cache) {
    for (const ProjectShard& row :
         main_.Read([](storage::Connection& connection) { return connection.Select<ProjectShard>(""); })) {
        // Throws when a row names a shard that isn't in shards_, and construction fails with it.
        // The Mirror call that follows puts the recorded shard over whatever the key held.
        Remember(row.project, row.shard);
        Mirror(row.project, row.shard);
    }
}

storage::Database& ProjectShards::OfProject(const std::string& project) {
    {
        // The lock ends before the query below, so two threads may both go on to choose for the
        // same project; Record and Remember make them agree.
        const std::shared_lock lock(mutex_);
        if (const auto known = by_project_.find(project); known != by_project_.end()) return *known->second;
    }
    const auto row = main_.Read(
        [&](storage::Connection& connection) { return connection.Find<ProjectShard>("where project=?", project); });
    if (row) return Remember(project, row->shard);
    // Inside a write nothing can be recorded. But a project without a shard has all its runs, if any, in the main one.
    if (storage::Scope::IsWriting()) return main_;

    const std::string chosen = Choose(project);
    Named(chosen, project);  // a mistyped name must not be recorded
    const std::string shard = Record(project, chosen);
    Mirror(project, shard);
    return Remember(project, shard);
}

std::vector<storage::Database*> ProjectShards::All() {
    std::vector<storage::Database*> all;
    for (const auto& database : databases_)
        if (database) all.push_back(database.get());
    return all;
}

std::string ProjectShards::Choose(const std::string& project) {
    if (main_.Read([&](storage::Connection& connection) { return HasRuns(connection, project); }))
        return std::string(kMainShard);
    try {
        if (std::string named = cache_.GetCacheValueString(KeyOf(project)).value_or(""); !named.empty()) return named;
    } catch (const state::Unavailable& outage) {
        // The key may name another shard than the hash, and the choice is for good.
        throw storage::Unavailable(fmt::format("{} can't be read: {}", KeyOf(project), outage.Cause()));
    }
    // With 4 shards, the hash 2166136261 gives 1, and the shard whose index is 1 is taken,
    // wherever it stands in the list. If none has that index, the project goes to the main
    // database.
    const auto index = static_cast<std::int64_t>(HashOfProject(project) % shards_.size());
    const auto shard = std::ranges::find(shards_, index, &Shard::index);
    return shard == shards_.end() ? std::string(kMainShard) : shard->name;
}

// Returns the shard that counts: another process may have recorded one first.
std::string ProjectShards::Record(const std::string& project, const std::string& shard) {
    const auto insert = [&](storage::Connection& connection) {
        try {
            ProjectShard row{.project = project, .shard = shard};
            connection.Insert(row);
            return shard;
        } catch (const storage::DuplicateKey&) {
            // Read committed isolation lets this see the row that the other process has committed.
            return connection.Find<ProjectShard>("where project=?", project).value().shard;
        }
    };
    try {
        return main_.Write(insert, storage::Isolation::ReadCommitted);
    } catch (const storage::UnclearCommit& error) {
        // The caller would take it for the commit of its own write, which has not begun.
        throw storage::Unavailable(error.Cause());
    }
}

void ProjectShards::Mirror(const std::string& project, const std::string& shard) try {
    cache_.SetCacheValue(KeyOf(project), shard);
} catch (const std::exception& error) {
    base::log::Warning("{} can't be written: {}", KeyOf(project), error.what());
}

storage::Database& ProjectShards::Named(const std::string& shard, const std::string& project) const {
    if (shard == kMainShard) return main_;
    const auto found = std::ranges::find(shards_, shard, &Shard::name);
    if (found == shards_.end())
        throw storage::Unavailable(
            fmt::format("get sharding db error: user:{}, name:{}, err:\"sharding_dsn\" had no such shard at start",
                        project, shard));
    // databases_ runs parallel to shards_, so the position found in one serves for the other; an
    // empty pointer there means the main database.
    const auto& database = databases_[static_cast<std::size_t>(found - shards_.begin())];
    return database ? *database : main_;
}

storage::Database& ProjectShards::Remember(const std::string& project, const std::string& shard) {
    storage::Database& database = Named(shard, project);
    const std::lock_guard lock(mutex_);
    // Another thread may have added the project meanwhile; emplace then keeps that entry.
    by_project_.emplace(project, &database);
    return database;
}

}  // namespace runs
