#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "runs/records/execution.h"
#include "runs/records/run_tables.h"

namespace runs {

// Saves what may have changed since the run was first saved, and its search text unless the row has one, since the
// first text may be in the index already.
void UpdateExecution(const RunTables& tables, const Execution& run);

// How to find rows of runs without an index made for it.

// The newest row; 0 when there is none. Rows are numbered in the order in which they were written.
std::int64_t LastRow(const RunTables& tables);
// The newest one that was written before this moment.
std::int64_t LastRowBefore(const RunTables& tables, base::Time moment);

std::vector<std::string> ProjectsWithRuns(const RunTables& tables);

// The runs from which the project's open ones came, since they have started these or are repeated by them. An open run
// may still need what came with the first one, such as files, and the chat in which it began.
std::set<std::string> FindOrigins(storage::Connection& connection, const std::string& project);
// Whether this run or one that came from the same first run is open, and may have been told of what this one has made.
bool HasOpenRelative(storage::Connection& connection, const std::string& project, std::string uid);
// Most runs haven't. This is known at once, while the above looks at all open ones.
bool HasStartedOthers(storage::Connection& connection, const std::string& uid);

// The runs in the base table that have not ended, oldest first.
std::vector<std::string> UidsOfOpenRuns(storage::Connection& connection);

}  // namespace runs
