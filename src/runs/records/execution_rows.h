#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runs/records/execution.h"
#include "runs/records/run_tables.h"

namespace runs {

// Saves what may have changed since the run was first saved: `Execution::kChanging`, and its search text unless the row
// has one, since the first text may be in the index already.
void UpdateExecution(const RunTables& tables, const Execution& run);

// How to find rows of runs without an index made for it.

// The newest row; 0 when there is none. Rows are numbered in the order in which they were written.
std::int64_t LastRow(const RunTables& tables);
// The newest one that was written before this moment.
std::int64_t LastRowBefore(const RunTables& tables, base::Time moment);

std::vector<std::string> ProjectsWithRuns(const RunTables& tables);

// The runs in the base table that have not ended, oldest first.
std::vector<std::string> UidsOfOpenRuns(storage::Connection& connection);

}  // namespace runs
