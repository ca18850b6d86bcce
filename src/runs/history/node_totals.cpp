/*
 * Counts how the instances of each node ended and how long the measured ones took, by project and
 * workflow. The database groups the instances first; each row it returns becomes a small
 * NodeTotals that Add merges into the result. AddTotals merges whole results the same way, node by
 * node.
 */
#include "runs/history/node_totals.h"

#include <fmt/format.h>

#include <algorithm>

namespace runs {

void NodeTotals::Add(const NodeTotals& other) {
    for (const auto& [status, count] : other.byStatus) byStatus[status] += count;
    // With nothing measured, the zeros of `other` are no times: going on would pull `shortest`
    // down to 0.
    if (other.measured == 0) return;
    shortest = measured == 0 ? other.shortest : std::min(shortest, other.shortest);
    longest = std::max(longest, other.longest);
    measured += other.measured;
    milliseconds += other.milliseconds;
}

void AddTotals(TotalsByNode& sum, const TotalsByNode& other) {
    for (const auto& [node, totals] : other) sum[node].Add(totals);
}

std::map<std::pair<std::string, std::int64_t>, TotalsByNode> ReadNodeTotals(const RunTables& tables,
                                                                            const WhereClause& where) {
    std::map<std::pair<std::string, std::int64_t>, TotalsByNode> totals;
    const auto rows = tables.Connection().Run(
        fmt::format("select e.workflow_id, a.node_id, a.status, a.cost>=0, count(*), sum(a.cost), min(a.cost), "
                    "max(a.cost), e.project from (select uid, workflow_id, project from {} {}) e join {} a on "
                    "a.execution_uid=e.uid{} group by 9, 1, 2, 3, 4",
                    tables.Executions(), where.sql, tables.Instances(),
                    tables.GetWeek().IsBase() ? "" : " and a.project=e.project"),
        where.values);
    while (rows->Next()) {
        const std::string status = rows->Text(2);
        const std::int64_t count = rows->Integer(4);
        NodeTotals some{.byStatus = {{status, count}}};
        // A "done" group with a negative cost is only counted. Costs of 4, 8 and -1 give a count
        // of 3, but 2 measured and an average of 6.
        if (ToStatus(status) == Status::Done && rows->Integer(3) != 0) {
            some.measured = count;
            some.milliseconds = static_cast<std::int64_t>(rows->Real(5));
            some.shortest = rows->Integer(6);
            some.longest = rows->Integer(7);
        }
        totals[{rows->Text(8), rows->Integer(0)}][rows->Text(1)].Add(some);
    }
    return totals;
}

}  // namespace runs
