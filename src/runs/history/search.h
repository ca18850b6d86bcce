#pragma once

#include <cstdint>
#include <vector>

#include "runs/history/selection.h"

namespace runs {

// The rows of the newest runs that pass the filter and have its keyword, newest first, at most so many as are wanted.
// The keyword is not empty and has no double quotes. On MySQL, which has no full-text index here, any substring
// matches.
std::vector<std::int64_t> Search(const RunTables& tables, const ExecutionFilter& filter, std::size_t wanted);

}  // namespace runs
