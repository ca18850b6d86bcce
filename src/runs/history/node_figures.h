#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "runs/history/node_totals.h"
#include "storage/database.h"

namespace runs {

class Counters;

// How long a node took, in milliseconds, over its executions that didn't fail.
struct AppInstCostInfo {
    std::int64_t min = 0;
    std::int64_t max = 0;
    std::int64_t avg = 0;
};
BOOST_DESCRIBE_STRUCT(AppInstCostInfo, (), (min, max, avg))

struct AppInstStatusInfo {
    std::int64_t running = 0;  // or about to
    std::int64_t finished = 0;
    std::int64_t error = 0;
};
BOOST_DESCRIBE_STRUCT(AppInstStatusInfo, (), (running, finished, error))

// Tells how the nodes of a workflow do.
class NodeFigures {
public:
    NodeFigures(storage::Databases& databases, Counters& counters) : databases_(databases), counters_(counters) {}

    // How often each of these nodes ever ran, in their order.
    std::vector<std::int64_t> GetAppInstCnt(std::int64_t workflow_id, const std::vector<std::string>& node_ids);

    // Over all stored runs of the workflow. "fast" runs leave no row for each node, so these don't count. What never
    // ran is 0 or left out. Only the newest and the open runs are read: an index for all of them would cost each run a
    // quarter of its speed.
    TotalsByNode GetNodeTotals(const std::string& project, std::int64_t workflow_id);
    AppInstCostInfo GetAppInstCostInfo(const std::string& project, std::int64_t workflow_id,
                                       const std::string& node_id);
    AppInstStatusInfo GetAppInstStatusInfo(const std::string& project, std::int64_t workflow_id,
                                           const std::string& node_id);

private:
    storage::Databases& databases_;
    Counters& counters_;
};

}  // namespace runs
