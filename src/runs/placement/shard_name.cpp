/*
 * Marks a database with the shard name it serves, so that a list entry which later leads to a
 * different database is noticed. ClaimShardName prepares the table, then weighs the projects
 * recorded in the main database against the name found in the shard's own, and writes the name
 * only if neither is there.
 */
#include "runs/placement/shard_name.h"

#include <fmt/format.h>

#include "runs/placement/project_shards.h"

namespace runs {

// The unique index makes the slower of two simultaneous claims fail with DuplicateKey, which
// ClaimShardName takes as success.
storage::Layout ShardName::Table() {
    return {
        .table = "shard_name", .lengths = {{"name", 100}}, .indexes = {storage::Unique("shard_name_uniq", {"name"})}};
}

void ClaimShardName(storage::Database& main, storage::Database& database, const std::string& name) {
    database.Prepare({storage::TableOf<ShardName>()});
    // Projects first: a process that starts at the same time writes the name before it gives the shard to any.
    const bool has_projects = main.Read(
        [&](storage::Connection& connection) { return connection.Count<ProjectShard>("where shard=?", name) > 0; });
    const bool has_name = database.Read(
        [&](storage::Connection& connection) { return connection.Count<ShardName>("where name=?", name) > 0; });
    if (has_name) return;
    if (has_projects)
        base::ThrowInvalid(
            fmt::format(R"(Projects have their runs in the shard "{}", but its entry in "sharding_dsn" )"
                        "now leads to another database: mend the entry, or restore the shard's backup there",
                        name));
    const auto insert = [&](storage::Connection& connection) {
        try {
            ShardName row{.name = name};
            connection.Insert(row);
        } catch (const storage::DuplicateKey&) {
            // Another process was first.
        }
    };
    database.Write(insert, storage::Isolation::ReadCommitted);
}

}  // namespace runs
