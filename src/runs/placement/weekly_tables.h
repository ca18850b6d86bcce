#pragma once

#include <vector>

#include "runs/records/week.h"
#include "storage/database.h"

// Creating and dropping the weekly tables of a MySQL database.
namespace runs {

// Their columns and indexes are those of the base tables; unique indexes also have the project, as partitions demand.
std::vector<storage::Table> WeeklyTables(Week week, int partitions);

// The weeks that have tables, oldest first.
std::vector<Week> ReadWeeks(storage::Connection& connection);

// At start: tells the database whether it is split, and brings the weekly tables that it has up to date.
void PrepareSplitting(storage::Database& database, bool is_on, int partitions);

// Makes the tables of this week and of the next, so that no run has to wait for that. Only while splitting is on.
void CreateWeekTables(storage::Database& database);

// Drops the tables of the weeks before the last one that have no runs left.
void DropEmptyWeeks(storage::Database& database);

}  // namespace runs
