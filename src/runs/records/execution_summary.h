#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// The totals of a project's runs, or of one of its workflows, in one block of rows (`runs/history/summaries.h`).
struct ExecutionSummary {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = 0;  // 0: all of them
    std::int64_t block = 0;
    // The number of runs that were open, plus one for each deletion since. The summary is valid while exactly this many
    // are open.
    std::int64_t unsettled = 0;
    std::int64_t done = 0;
    std::int64_t error = 0;
    std::int64_t stop = 0;
    std::string firstStart;  // of those that had ended
    std::string lastStart;
    std::string lastEnd;            // "" in rows of old versions
    std::int64_t milliseconds = 0;  // what those that are "done" took together, and the slowest of them
    std::int64_t longest = 0;
    std::string nodes;  // TotalsByNode of the runs that had ended, as JSON; "" in rows of old versions

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ExecutionSummary, (),
                      (id, project, workflowId, block, unsettled, done, error, stop, firstStart, lastStart, lastEnd,
                       milliseconds, longest, nodes))

}  // namespace runs
