#pragma once

#include "storage/database.h"

// Creating and dropping the weekly tables of a MySQL database.
namespace runs {

// At start: tells the database whether it is split, and brings the weekly tables that it has up to date.
void PrepareSplitting(storage::Database& database, bool is_on, int partitions);

// Makes the tables of this week and of the next, so that no run has to wait for that. Only while splitting is on.
void CreateWeekTables(storage::Database& database);

// Drops the tables of the weeks before the last one that have no runs left.
void DropEmptyWeeks(storage::Database& database);

}  // namespace runs
