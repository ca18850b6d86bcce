#pragma once

#include <vector>

#include "storage/mysql/mysql_connection.h"
#include "storage/record.h"

namespace storage {

// Processes that change the schema take turns. The lock ends with the connection.
void LockSchema(MysqlConnection& connection);

// Creates what the database lacks of the described tables. MySQL commits each definition by itself, so an interrupted
// run is simply continued by the next one.
void PrepareMysql(MysqlConnection& connection, const std::vector<Table>& tables);

}  // namespace storage
