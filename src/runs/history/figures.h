#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "runs/records/status.h"
#include "storage/database.h"

namespace runs {

// How many runs of a project have each status.
struct ExecutionInfo {
    std::int64_t todo = 0;
    std::int64_t doing = 0;
    std::int64_t done = 0;
    std::int64_t error = 0;
    std::int64_t pause = 0;
    std::int64_t stop = 0;
    std::int64_t stopping = 0;
    std::int64_t resume = 0;
};
BOOST_DESCRIBE_STRUCT(ExecutionInfo, (), (todo, doing, done, error, pause, stop, stopping, resume))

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

// Aggregates over the stored runs. "fast" runs leave no row for each node, so these don't count.
class Figures {
public:
    explicit Figures(storage::Databases& databases) : databases_(databases) {}

    ExecutionInfo GetExecutionInfo(const std::string& project);

    // Figures for the nodes of a workflow, over all its runs. What never ran is 0 or left out. They read every run of
    // the workflow, a hundred thousand in about two seconds: an index for them would cost each run a quarter of its
    // speed.
    std::map<std::string, std::int64_t> GetAppInstCountByStatus(const std::string& project, std::int64_t workflow_id,
                                                                Status status);
    std::map<std::string, double> GetAppInstAvgCostByStatus(const std::string& project, std::int64_t workflow_id);
    AppInstCostInfo GetAppInstCostInfo(const std::string& project, std::int64_t workflow_id,
                                       const std::string& node_id);
    AppInstStatusInfo GetAppInstStatusInfo(const std::string& project, std::int64_t workflow_id,
                                           const std::string& node_id);

private:
    storage::Databases& databases_;
};

}  // namespace runs
