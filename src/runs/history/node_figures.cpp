#include "runs/history/node_figures.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_map>

#include "base/crypto/crypto.h"
#include "runs/history/counters.h"
#include "runs/history/gather.h"
#include "runs/history/summaries.h"

namespace runs {
namespace {

using storage::Rows;

const std::string kCosts = " and a.status='done' and a.cost>=0";

// A statement on the node instances `a` of a workflow, which are reached through its runs.
struct InstanceQuery {
    std::string_view columns;
    std::string rest;                    // further conditions, and the grouping
    std::vector<storage::Bound> values;  // the project, the workflow's id, and those of `rest`
};

// Builds one result from the rows that the query has in each week: `add(result, row)`.
template <class Result, class Add>
Result GatherRows(storage::Databases& databases, const std::string& project, const InstanceQuery& query, Add&& add) {
    return Gather<Result>(databases, project, [&](Result& result, const RunTables& tables) {
        const auto rows = tables.Connection().Run(
            fmt::format("select {} from {} e join {} a on a.execution_uid=e.uid{} where e.project=? and "
                        "e.workflow_id=?{}",
                        query.columns, tables.Executions(), tables.Instances(),
                        tables.GetWeek().IsBase() ? "" : " and a.project=e.project", query.rest),
            query.values);
        while (rows->Next()) add(result, *rows);
    });
}

// The sum and the count are kept apart, so that a week weighs as much as it has instances.
struct Costs {
    static constexpr std::string_view kColumns = "count(*), sum(a.cost), min(a.cost), max(a.cost), a.node_id";

    void Add(const Rows& row) {
        min = count == 0 ? row.Integer(2) : std::min(min, row.Integer(2));
        max = std::max(max, row.Integer(3));
        count += row.Integer(0);
        sum += row.Real(1);
    }
    double Average() const { return count == 0 ? 0 : sum / static_cast<double>(count); }

    std::int64_t count = 0;
    double sum = 0;
    std::int64_t min = 0;
    std::int64_t max = 0;
};

}  // namespace

std::vector<std::int64_t> NodeFigures::GetAppInstCnt(std::int64_t workflow_id,
                                                     const std::vector<std::string>& node_ids) {
    using ByDigest = std::unordered_map<std::string, std::int64_t>;
    auto by_digest = counters_.Read(
        [&](storage::Connection& connection) {
            ByDigest stored;
            for (const AppInstCount& row : connection.Select<AppInstCount>("where workflow_id=?", workflow_id))
                stored[row.instIdMd5] = row.count;
            return stored;
        },
        [&](ByDigest& counts, const Counters::Counts& unwritten) {
            if (const auto nodes = unwritten.nodes.find(workflow_id); nodes != unwritten.nodes.end())
                for (const auto& [node_id, count] : nodes->second) counts[base::MD5(node_id)] += count;
        });
    std::vector<std::int64_t> counts;
    for (const std::string& node_id : node_ids) counts.push_back(by_digest[base::MD5(node_id)]);
    return counts;
}

std::map<std::string, std::int64_t> NodeFigures::GetAppInstCountByStatus(const std::string& project,
                                                                         std::int64_t workflow_id, Status status) {
    return GatherRows<std::map<std::string, std::int64_t>>(
        databases_, project,
        {"a.node_id, count(*)", " and a.status=? group by a.node_id", {project, workflow_id, Text(status)}},
        [](auto& counts, const Rows& row) { counts[row.Text(0)] += row.Integer(1); });
}

std::map<std::string, double> NodeFigures::GetAppInstAvgCostByStatus(const std::string& project,
                                                                     std::int64_t workflow_id) {
    const auto by_node = GatherRows<std::map<std::string, Costs>>(
        databases_, project, {Costs::kColumns, kCosts + " group by a.node_id", {project, workflow_id}},
        [](auto& costs, const Rows& row) { costs[row.Text(4)].Add(row); });
    std::map<std::string, double> averages;
    for (const auto& [node_id, costs] : by_node) averages[node_id] = costs.Average();
    return averages;
}

AppInstCostInfo NodeFigures::GetAppInstCostInfo(const std::string& project, std::int64_t workflow_id,
                                                const std::string& node_id) {
    const auto costs = GatherRows<Costs>(
        databases_, project,
        {Costs::kColumns, kCosts + " and a.node_id=? group by a.node_id", {project, workflow_id, node_id}},
        [](Costs& so_far, const Rows& row) { so_far.Add(row); });
    return {.min = costs.min, .max = costs.max, .avg = static_cast<std::int64_t>(costs.Average())};
}

AppInstStatusInfo NodeFigures::GetAppInstStatusInfo(const std::string& project, std::int64_t workflow_id,
                                                    const std::string& node_id) {
    auto counts = GatherRows<StatusCounts>(
        databases_, project,
        {"a.status, count(*)", " and a.node_id=? group by a.status", {project, workflow_id, node_id}},
        [](StatusCounts& sums, const Rows& row) { sums[ToStatus(row.Text(0))] += row.Integer(1); });
    return {.running = counts[Status::Todo] + counts[Status::Doing],
            .finished = counts[Status::Done],
            .error = counts[Status::Error]};
}

}  // namespace runs
