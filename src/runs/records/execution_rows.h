#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/connection.h"

// How to find rows of runs without an index made for it.
namespace runs {

// The newest row; 0 when there is none. Rows are numbered in the order in which they were written.
std::int64_t LastRow(storage::Connection& connection);
// The newest one that was written before this moment.
std::int64_t LastRowBefore(storage::Connection& connection, base::Time moment);

std::vector<std::string> ProjectsWithRuns(storage::Connection& connection);

// The runs that have not ended, oldest first.
std::vector<std::string> UidsOfOpenRuns(storage::Connection& connection);

}  // namespace runs
