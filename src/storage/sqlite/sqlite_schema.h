#pragma once

#include <vector>

#include "storage/record.h"
#include "storage/sqlite/sqlite_connection.h"

namespace storage {

// Creates what a SQLite file lacks of the described tables, inside the connection's transaction.
void PrepareSqlite(SqliteConnection& connection, const std::vector<Table>& tables);

}  // namespace storage
