#pragma once

#include <filesystem>
#include <string>

#include "storage/database.h"

namespace storage {

// Applies the operator's SQL files in `folder` whose names sort after the last one that this database has recorded in
// `schema_version`, one transaction for each. The first file that fails throws, and runs again the next time; MySQL
// keeps the table definitions that it had already made. `name` stands for the database in messages.
void Migrate(const MysqlAddress& address, const std::string& name, const std::filesystem::path& folder);

}  // namespace storage
