#pragma once

#include <vector>

#include "storage/record.h"
#include "storage/sqlite/sqlite_connection.h"

namespace storage {

// Both create what a SQLite file lacks, inside the connection's transaction: the described tables, or their full-text
// indexes, which lie in another file.
void PrepareSqlite(SqliteConnection& connection, const std::vector<Table>& tables);
void PrepareFullTexts(Connection& connection, const std::vector<Table>& tables);

}  // namespace storage
