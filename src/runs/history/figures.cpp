/*
 * Computes how many runs a project has in each status, and how often and how long the nodes of a
 * workflow ran. The totals of a project are added up from the counts of its blocks. The figures
 * for nodes come from one SQL query each, put together from shared pieces and read through
 * `ForEachRow`. No result is kept, so each call reads the database again.
 */
#include "runs/history/figures.h"

#include <functional>
#include <initializer_list>

#include "runs/history/summaries.h"

namespace runs {
namespace {

// The node instances of a workflow, reached through its runs.
const std::string kInstances =
    " from execution e join app_inst a on a.execution_uid=e.uid where e.project=? and e.workflow_id=?";
// Continues the condition that `kInstances` ends with, whose two placeholders take the project and
// the workflow in this order. Values for further placeholders come after these.
const std::string kCosts = " and a.status='done' and a.cost>=0";

// Calls `take` once for each row, while the read is still open, and not at all for an empty
// result.
void ForEachRow(storage::Database& database, std::string_view sql, std::initializer_list<storage::Bound> values,
                const std::function<void(const storage::Rows&)>& take) {
    database.Read([&](storage::Connection& connection) {
        const auto rows = connection.Run(sql, values);
        while (rows->Next()) take(*rows);
    });
}

// Rows of a status and a number.
std::map<Status, std::int64_t> Counts(storage::Database& database, std::string_view sql,
                                      std::initializer_list<storage::Bound> values) {
    std::map<Status, std::int64_t> counts;
    // Adds instead of assigning, so texts that stand for the same status would share one count.
    ForEachRow(database, sql, values,
               [&](const storage::Rows& row) { counts[ToStatus(row.Text(0))] += row.Integer(1); });
    return counts;
}

}  // namespace

ExecutionInfo Figures::GetExecutionInfo(const std::string& project) {
    StatusCounts counts;
    // Each block brings counts for some of the runs, and their sum is the project's total.
    for (const Block& block : databases_.OfProject(project).Read(
             [&](storage::Connection& connection) { return ReadBlocks(connection, project, 0); }))
        for (const auto& [status, count] : block.counts) counts[status] += count;
    return {.todo = counts[Status::Todo],
            .doing = counts[Status::Doing],
            .done = counts[Status::Done],
            .error = counts[Status::Error],
            .pause = counts[Status::Pause],
            .stop = counts[Status::Stop],
            .stopping = counts[Status::Stopping],
            .resume = counts[Status::Resume]};
}

std::map<std::string, std::int64_t> Figures::GetAppInstCountByStatus(const std::string& project,
                                                                     std::int64_t workflow_id, Status status) {
    std::map<std::string, std::int64_t> counts;
    // The grouping gives one row for each node, so assigning is enough. A node without an instance
    // in this status has no entry.
    ForEachRow(
        databases_.OfProject(project), "select a.node_id, count(*)" + kInstances + " and a.status=? group by a.node_id",
        {project, workflow_id, Text(status)}, [&](const storage::Rows& row) { counts[row.Text(0)] = row.Integer(1); });
    return counts;
}

std::map<std::string, double> Figures::GetAppInstAvgCostByStatus(const std::string& project, std::int64_t workflow_id) {
    std::map<std::string, double> costs;
    // Keeps the fraction, unlike the average in `GetAppInstCostInfo`.
    ForEachRow(databases_.OfProject(project),
               "select a.node_id, avg(a.cost)" + kInstances + kCosts + " group by a.node_id", {project, workflow_id},
               [&](const storage::Rows& row) { costs[row.Text(0)] = row.Real(1); });
    return costs;
}

AppInstCostInfo Figures::GetAppInstCostInfo(const std::string& project, std::int64_t workflow_id,
                                            const std::string& node_id) {
    AppInstCostInfo info;
    ForEachRow(databases_.OfProject(project),
               "select min(a.cost), max(a.cost), avg(a.cost)" + kInstances + kCosts + " and a.node_id=?",
               {project, workflow_id, node_id}, [&](const storage::Rows& row) {
                   // Without a grouping the query yields one row even if nothing matches. The cast
                   // cuts the fraction off: costs of 40, 60 and 61 average 53.67 and give 53.
                   info = {.min = row.Integer(0), .max = row.Integer(1), .avg = static_cast<std::int64_t>(row.Real(2))};
               });
    return info;
}

AppInstStatusInfo Figures::GetAppInstStatusInfo(const std::string& project, std::int64_t workflow_id,
                                                const std::string& node_id) {
    // Not const, because looking up a status that has no rows inserts a 0 for it.
    auto counts = Counts(databases_.OfProject(project),
                         "select a.status, count(*)" + kInstances + " and a.node_id=? group by a.status",
                         {project, workflow_id, node_id});
    return {.running = counts[Status::Todo] + counts[Status::Doing],
            .finished = counts[Status::Done],
            .error = counts[Status::Error]};
}

}  // namespace runs
