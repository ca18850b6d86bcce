#pragma once

#include <filesystem>
#include <memory>

#include "config/settings.h"
#include "server/server.h"
#include "storage/database.h"

namespace state {
class Cache;
}

// The databases are made ready in three steps, each of which throws DatabaseFailure. The shared state comes between the
// last two: it needs the main database's tables, and it holds the list of shards.
namespace server {

storage::MysqlAddress MainAddress(const config::CmdFlag& settings);

std::vector<storage::Table> AllTables();

// Also says where to look when the database or Redis can't be used.
DatabaseFailure FailureOf(const base::Error& error, const config::CmdFlag& settings);

// Stores for good what the last process has left in this folder's SQLite files. To be called before any is read.
void StoreWhatWasLeft();

// With the main database that the settings name.
std::unique_ptr<storage::Databases> OpenDatabases(const config::CmdFlag& settings);

// Completes the secrets, which depends on whether the database has accounts. In a cluster a missing one is a
// DatabaseFailure like every other setting that the mode lacks.
std::unique_ptr<storage::Databases> WithSecrets(std::unique_ptr<storage::Databases> databases,
                                                config::CmdFlag& settings, const std::string& program_folder);

// Creates what the main database lacks.
std::unique_ptr<storage::Databases> WithSchema(std::unique_ptr<storage::Databases> databases,
                                               const config::CmdFlag& settings);

// Opens the shards and creates what they lack. The scheduling role then applies the files in `folder`/sql to every
// MySQL database.
storage::Databases& WithShards(storage::Databases& databases, state::Cache& cache, const config::CmdFlag& settings,
                               const std::filesystem::path& folder);

}  // namespace server
