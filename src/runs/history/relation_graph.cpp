/*
 * Builds the graph of the runs that called a given run and those it called, directly or through
 * others. Trace puts the run itself in first, follows the parents upward one by one, and then
 * descends recursively through the children. Both directions share the graph and the set of runs
 * already in it, which keeps each run to one node and ends cycles. A Tracer is good for one trace,
 * since its graph is moved out at the end.
 */
#include "runs/history/relation_graph.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "runs/records/execution.h"
#include "runs/records/run_tables.h"
#include "runs/records/sub_execution.h"

namespace runs {
namespace {

constexpr int kMaxSteps = 50;  // upward and downward

// What the graph needs of a run.
struct Relative : ListedExecution {
    std::string triggerApp;
    std::string pUid;
    std::string firstUid;
    std::string pNodeId;
    std::string pNodeName;
};
BOOST_DESCRIBE_STRUCT(Relative, (ListedExecution), (triggerApp, pUid, firstUid, pNodeId, pNodeName))

class Tracer {
public:
    Tracer(storage::Connection& connection, const std::string& project)
        : connection_(connection), project_(project), weeks_(StoredWeeks(connection)) {}

    ExecutionRelationGraph Trace(const std::string& uid) {
        const std::optional<Relative> current = Read(uid);
        if (!current) throw base::Error(base::codes::kNotExist);
        Append(*current);
        // Right only because the current run is appended before any relative.
        graph_.nodes.front().isCurrent = true;
        TraceUp(*current);
        TraceDown(uid, 0);
        return std::move(graph_);
    }

private:
    std::optional<Relative> Read(const std::string& uid) {
        // A run of another project counts as not found, so the graph doesn't lead out of the
        // project.
        return FindInWeeks(connection_, WeeksToSearch(connection_, uid), {}, [&](const RunTables& tables) {
            return tables.Find<Relative>("where uid=? and project=?", uid, project_);
        });
    }

    // A child may have begun many weeks after its parent. No run has called a repetition, whose data it gave.
    std::vector<Relative> ReadChildren(const std::string& parent) {
        std::vector<Relative> children;
        ForEachWeek(connection_, weeks_, {}, [&](const RunTables& tables) {
            std::ranges::move(
                tables.Select<Relative>("where p_uid=? and p_uid<>'' and first_uid='' and project=? order by id",
                                        parent, project_),
                std::back_inserter(children));
        });
        return children;
    }

    // False when it is there already.
    bool Append(const Relative& run) {
        if (!seen_.insert(run.uid).second) return false;
        graph_.nodes.push_back({.executionUid = run.uid,
                                .workflowId = run.workflowId,
                                .workflowName = run.name,
                                .status = run.status,
                                .triggerApp = run.triggerApp,
                                .engine = run.engine,
                                .startAt = base::TimeText(run.startAt),
                                .endAt = base::TimeText(run.endAt)});
        return true;
    }

    void Connect(const std::string& parent, const Relative& child) {
        // With a stored link the child was called as a sub-workflow, and the link names the
        // calling node. Without one it came by a request, and the child's own row names the node.
        const auto link = connection_.Find<SubExecution>("where c_uid=?", child.uid);
        graph_.edges.push_back({.source = parent,
                                .target = child.uid,
                                .type = link ? "sub_workflow" : "api_request",
                                .nodeInstId = link ? link->pNodeId : child.pNodeId,
                                .nodeName = link ? link->pName : child.pNodeName});
    }

    void TraceUp(Relative run) {
        // Stops at a repetition too: the parent in its row is that of the run it repeats.
        for (int step = 0; step < kMaxSteps && !run.pUid.empty() && run.firstUid.empty(); ++step) {
            std::optional<Relative> parent = Read(run.pUid);
            // Checked before connecting, so that no edge begins at a run without a node.
            if (!parent) return;
            // Drawn even if the parent is already a node, so the edge that closes a cycle is kept.
            // If A and B call each other, tracing A gives both edges here, and TraceDown then
            // skips B.
            Connect(parent->uid, run);
            if (!Append(*parent)) return;
            run = *std::move(parent);
        }
    }

    void TraceDown(const std::string& parent, int step) {
        // Bounds the recursion for long chains; the set of seen runs already ends cycles.
        if (step > kMaxSteps) return;
        for (const Relative& child : ReadChildren(parent)) {
            if (!Append(child)) continue;
            Connect(parent, child);
            TraceDown(child.uid, step + 1);
        }
    }

    storage::Connection& connection_;
    const std::string& project_;
    const std::vector<Week> weeks_;
    ExecutionRelationGraph graph_;
    std::unordered_set<std::string> seen_;
};

}  // namespace

ExecutionRelationGraph GetExecutionRelationGraph(storage::Databases& databases, const std::string& project,
                                                 const std::string& uid) {
    // No uid gives an empty graph, whereas an unknown one throws kNotExist.
    if (uid.empty()) return {};
    return databases.OfProject(project).Read(
        [&](storage::Connection& connection) { return Tracer(connection, project).Trace(uid); });
}

}  // namespace runs
