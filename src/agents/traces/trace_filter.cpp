/*
 * Builds the where clause that lists and figures share. Each member of the filter that is set adds
 * a condition and its parameters together, so the order of the values follows that of the question
 * marks.
 */
#include "agents/traces/trace_filter.h"

#include <boost/algorithm/string/replace.hpp>

#include "agents/sessions/agent_session.h"
#include "base/json/json.h"

namespace agents {

// The quotes and the colon make it match a whole key: "bash": is found in {"bash":[3,1]}, while
// "bas": isn't.
std::string ToolMark(const std::string& tool) { return json::Text(json::Value(tool)) + ":"; }

// "!" is the escape sign of the patterns below, so one in the keyword is doubled: "a!" becomes
// "%a!!%".
TraceCondition::TraceCondition(const AgentTraceFilter& filter, Orphans orphans)
    : filter_(filter),
      keyword_("%" + boost::replace_all_copy(filter.keyword, "!", "!!") + "%"),
      tool_(ToolMark(filter.toolKey)) {
    // This condition is there for any filter, so callers can append " and ..." to Sql().
    where_.Add("project=?", {filter_.project});
    const auto equal = [&](std::string_view column, const std::string& value) {
        if (!value.empty()) where_.Add(std::string(column) + "=?", {value});
    };
    equal("agent_uid", filter_.agentUid);
    equal("session_id", filter_.sessionId);
    equal("source", filter_.source);
    if (filter_.workflowId > 0) where_.Add("workflow_id=?", {filter_.workflowId});
    equal("execution_uid", filter_.executionUid);
    equal("node_key", filter_.nodeKey);
    equal("status", filter_.status);
    // A time that was not set equals base::Time(). Both ends are inclusive.
    if (filter_.startFrom != base::Time()) where_.Add("started_at>=?", {filter_.startFrom});
    if (filter_.startTo != base::Time()) where_.Add("started_at<=?", {filter_.startTo});
    // The third parameter limits the search in prompts. If promptsOf is empty, all prompts are
    // searched. Otherwise only those of that user are, and none of workflows, whose case gives ''.
    // The agent's name is searched in either case.
    if (!filter_.keyword.empty())
        where_.Add(
            "(lower(agent_name) like lower(?) escape '!' or lower(prompt) like lower(?) escape '!' and ? in ('', "
            "case source when 'workflow' then '' else `user` end))",
            {keyword_, keyword_, filter_.promptsOf});
    // Those that are still running have no sum of their tools yet.
    if (!filter_.toolKey.empty())
        where_.Add(
            "(instr(tools,?)>0 or status='running' and exists "
            "(select 1 from agent_trace_span where trace_uid=agent_trace.uid and type='tool' and tool_key=?))",
            {tool_, filter_.toolKey});
    if (orphans == Orphans::In) return;
    // A trace whose conversation has no row at all is left out too, not just one marked as
    // deleted.
    where_.Add("(session_id='' or session_id in (select uid from agent_session where status<>?))",
               {AgentSession::kDeleted});
}

// The others belong to text that the caller puts after Sql().
std::vector<storage::Bound> TraceCondition::Values(std::initializer_list<storage::Bound> more) const {
    std::vector<storage::Bound> values = where_.values;
    values.insert(values.end(), more);
    return values;
}

}  // namespace agents
