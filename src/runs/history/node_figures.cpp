/*
 * Works out for a workflow how often its nodes ran, how long they took and how many executions
 * have which status. Run counts add what the counters haven't written yet to the stored rows.
 * Costs and statuses share one path: open runs are read directly, ended ones come from block
 * summaries where these exist, and the sum is then narrowed to one node.
 */
#include "runs/history/node_figures.h"

#include <unordered_map>

#include "base/crypto/crypto.h"
#include "runs/history/counters.h"
#include "runs/history/gather.h"
#include "runs/history/node_totals.h"
#include "runs/history/summaries.h"

namespace runs {
namespace {

NodeTotals Of(const std::string& node_id, const TotalsByNode& totals) {
    const auto found = totals.find(node_id);
    return found == totals.end() ? NodeTotals() : found->second;
}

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
            // Unwritten counts are keyed by the plain node id but stored ones by its digest, so
            // the id is hashed before adding.
            if (const auto nodes = unwritten.nodes.find(workflow_id); nodes != unwritten.nodes.end())
                for (const auto& [node_id, count] : nodes->second) counts[base::MD5(node_id)] += count;
        });
    std::vector<std::int64_t> counts;
    // A node without a count becomes 0 through operator[], which keeps one result for each
    // requested id, repeated ones included.
    for (const std::string& node_id : node_ids) counts.push_back(by_digest[base::MD5(node_id)]);
    return counts;
}

TotalsByNode NodeFigures::GetNodeTotals(const std::string& project, std::int64_t workflow_id) {
    return Gather<TotalsByNode>(databases_, project, [&](TotalsByNode& sum, const RunTables& tables) {
        const auto read = [&](const WhereClause& runs) {
            AddTotals(sum, ReadNodeTotals(tables, runs)[{project, workflow_id}]);
        };
        read(RunsOf(project, workflow_id, kOpenStatuses));
        for (const Block& block : ReadBlocks(tables, project, workflow_id)) {
            // A summary with empty nodes text has no JSON to parse, so its block is read from the
            // runs, like one without a summary.
            if (block.summary && !block.summary->nodes.empty()) {
                AddTotals(sum, json::To<TotalsByNode>(json::Parse(block.summary->nodes)));
                continue;
            }
            WhereClause ended = RunsOf(project, workflow_id, kFinalStatuses);
            // BETWEEN includes both ends, so the runs with the ids first and last count too.
            ended.Add("id between ? and ?", {block.first, block.last});
            read(ended);
        }
    });
}

AppInstCostInfo NodeFigures::GetAppInstCostInfo(const std::string& project, std::int64_t workflow_id,
                                                const std::string& node_id) {
    const NodeTotals node = Of(node_id, GetNodeTotals(project, workflow_id));
    // The cast drops the fraction of the average.
    return {.min = node.shortest, .max = node.longest, .avg = static_cast<std::int64_t>(node.Average())};
}

AppInstStatusInfo NodeFigures::GetAppInstStatusInfo(const std::string& project, std::int64_t workflow_id,
                                                    const std::string& node_id) {
    NodeTotals node = Of(node_id, GetNodeTotals(project, workflow_id));
    // operator[] inserts 0 for a status the node never had, which is why node is a non-const copy.
    const auto count = [&](Status status) { return node.byStatus[std::string(Text(status))]; };
    return {.running = count(Status::Todo) + count(Status::Doing),
            .finished = count(Status::Done),
            .error = count(Status::Error)};
}

}  // namespace runs
