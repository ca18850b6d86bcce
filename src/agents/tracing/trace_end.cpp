/*
 * Writes the final state of a trace through the connection it is given. For an interrupted run,
 * the figures are first rebuilt from the stored spans and then take the same way as a normal end.
 * That way closes open spans, sums up the tools and saves the row, in this order.
 */
#include "agents/tracing/trace_end.h"

#include <algorithm>
#include <utility>

#include "base/json/json.h"

namespace agents {
namespace {

// {"bash":[calls,failures]}
std::string ToolsOf(storage::Connection& connection, const std::string& uid) {
    const storage::Bound values[] = {uid};
    const auto rows = connection.Run(
        "select tool_key, count(*), sum(case when status='error' then 1 else 0 end) from agent_trace_span "
        "where trace_uid=? and type='tool' group by tool_key order by tool_key",
        values);
    json::Object tools;
    while (rows->Next()) tools.emplace(rows->Text(0), json::Array{rows->Integer(1), rows->Integer(2)});
    return tools.empty() ? "" : json::Text(tools);
}

}  // namespace

void EndTrace(storage::Connection& connection, AgentTrace ended) {
    connection.Update<AgentTraceSpan>(
        "status='error', error='unclosed', meta='{\"unclosed\":true}', finished_at=? "
        "where trace_uid=? and status='running'",
        ended.finishedAt, ended.uid);
    // Has to follow the update above, since a tool's span that was still running counts as a
    // failure only once its status is "error". Three calls of bash, one of them unclosed, give
    // {"bash":[3,1]}.
    ended.tools = ToolsOf(connection, ended.uid);
    connection.Save(ended, "where uid=?", ended.uid);
}

void EndInterruptedTrace(storage::Connection& connection, const AgentTrace& trace) {
    // The figures below are added to those in this copy, so the trace passed must not contain them
    // yet.
    AgentTrace end = trace;
    end.status = AgentTrace::kError;
    end.stopReason = "interrupted";
    end.error = "the server ended while the agent was at work";
    end.finishedAt = trace.startedAt;
    const storage::Bound values[] = {trace.uid};
    // Its sub-agents' calls count, too, but not their turns, which hang below these calls.
    const auto rows = connection.Run(
        "select type, parent_uid='', tokens_in, tokens_out, started_at, finished_at from agent_trace_span "
        "where trace_uid=?",
        values);
    while (rows->Next()) {
        // An open span has no finish yet, so its start counts as well. Without spans the end
        // equals the start, and the duration is 0.
        end.finishedAt = std::max({end.finishedAt, rows->Time(4), rows->Time(5)});
        const std::string type = rows->Text(0);
        end.turns += type == "turn" && rows->Integer(1) != 0;
        end.llmCalls += type == "llm";
        end.toolCalls += type == "tool";
        end.promptTokens += rows->Integer(2);
        end.completionTokens += rows->Integer(3);
    }
    end.durationMs = (end.finishedAt - trace.startedAt).count();
    EndTrace(connection, std::move(end));
}

}  // namespace agents
