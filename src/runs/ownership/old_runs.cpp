/*
 * Fills an empty `open_run` in two transactions: a read that collects the uids of open executions,
 * and a write that does the rest. The write inserts the rows, marks links to children without a
 * row as done, and then leaves a wake signal for each done link of an adopted parent. The order
 * matters: the update takes a missing row as proof that a child is lost.
 */
#include "runs/ownership/old_runs.h"

#include "runs/records/execution.h"
#include "runs/records/execution_rows.h"
#include "runs/records/open_run_rows.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"

namespace runs {
namespace {

bool IsInUse(storage::Connection& connection) {
    return connection.Value<std::int64_t>("select min(id) from open_run").has_value();
}

void Adopt(storage::Connection& connection, const std::vector<std::string>& uids) {
    std::vector<OpenRun> rows;
    for (const std::string& uid : uids) {
        const auto execution = connection.Find<Execution>("where uid=?", uid);
        if (!execution || IsFinal(ToStatus(execution->status))) continue;
        // A due time of 1 is long past, whereas 0 is what a run without a next wake-up is released
        // with.
        rows.push_back({.uid = uid, .project = execution->project, .workflowId = execution->workflowId, .due = 1});
        connection.Insert(rows.back());
    }
    // A crash took "fast" children with it, since they had no row.
    connection.Update<SubExecution>("c_status=? where c_status<>? and c_uid not in (select uid from open_run)",
                                    Text(Status::Done), Text(Status::Done));
    for (const OpenRun& parent : rows) {
        for (const SubExecution& link :
             connection.Select<SubExecution>("where p_uid=? and c_status=?", parent.uid, Text(Status::Done))) {
            const InstanceKey waiting{parent.project, link.pUid, link.pNodeId, link.pIndex, link.pLoopIndex};
            InsertSignal(connection, RunSignal::For(waiting, RunSignal::kWake));
        }
    }
}

}  // namespace

void AdoptOldRuns(storage::Database& database) {
    const auto uids = database.Read([](storage::Connection& connection) {
        return IsInUse(connection) ? std::vector<std::string>() : UidsOfOpenRuns(connection);
    });
    if (uids.empty()) return;
    database.Write([&](storage::Connection& connection) {
        // Checked again within the write, since another process may have filled the table after
        // the read.
        if (!IsInUse(connection)) Adopt(connection, uids);
    });
}

}  // namespace runs
