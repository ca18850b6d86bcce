#pragma once

#include <cstdint>
#include <string>

#include "agents/tracing/agent_trace.h"
#include "runs/records/where_clause.h"

namespace agents {

// Which traces lists and figures are about. An empty member, or 0, sets no condition.
struct AgentTraceFilter {
    std::string project;
    std::string agentUid;
    std::string sessionId;
    std::string source;
    std::int64_t workflowId = 0;
    std::string executionUid;
    std::string nodeKey;
    std::string status;
    std::string keyword;    // in the agent's name or the prompt; "%" and "_" stand for any letters and any letter
    std::string promptsOf;  // the only user whose prompts are searched, and whose conversations' titles are given
    std::string toolKey;    // a tool that was called
    base::Time startFrom;
    base::Time startTo;
    std::int64_t page = 1;
    std::int64_t size = 20;

    // The size of a page, unless it is out of bounds.
    std::int64_t Size(std::int64_t max) const { return size >= 1 && size <= max ? size : 20; }
    std::int64_t Offset(std::int64_t max) const { return page > 1 ? (page - 1) * Size(max) : 0; }
};
// These come from a request as they stand.
BOOST_DESCRIBE_STRUCT(AgentTraceFilter, (),
                      (agentUid, sessionId, source, workflowId, executionUid, nodeKey, status, keyword, toolKey, page,
                       size))

// The conditions on the table of traces, for lists and figures alike. They leave out traces of deleted conversations,
// unless the caller has seen to that.
class TraceCondition {
public:
    enum class Orphans { Out, In };
    explicit TraceCondition(const AgentTraceFilter& filter, Orphans orphans = Orphans::Out);
    TraceCondition(const TraceCondition&) = delete;

    const std::string& Sql() const { return where_.sql; }
    // Of the parameters in Sql(), followed by others.
    std::vector<storage::Bound> Values(std::initializer_list<storage::Bound> more = {}) const;

private:
    const AgentTraceFilter filter_;
    std::string keyword_;
    std::string tool_;
    runs::WhereClause where_;
};

// How a tool stands in AgentTrace::tools.
std::string ToolMark(const std::string& tool);

}  // namespace agents
