/*
 * Removes traces along with the rows that point to them by trace_uid. The functions that take a
 * connection work within the caller's transaction, while the one for a session first reads the
 * uids and then opens its own writes.
 */
#include "agents/tracing/delete_traces.h"

#include <algorithm>

#include "agents/tracing/agent_trace.h"

namespace agents {
namespace {

constexpr std::size_t kMaxDeleted = 10;  // in one transaction, for which others wait

}  // namespace

void DeleteTraceSteps(storage::Connection& connection, const std::string& uid) {
    connection.Delete<AgentTraceLLMCall>("where trace_uid=?", uid);
    connection.Delete<AgentTraceSpan>("where trace_uid=?", uid);
}

void DeleteTrace(storage::Connection& connection, const std::string& uid) {
    DeleteTraceSteps(connection, uid);
    connection.Delete<AgentTrace>("where uid=?", uid);
}

void DeleteTracesOfSession(storage::Databases& databases, const std::string& session) {
    const auto traces = databases.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select uid from agent_trace where session_id=?", session);
    });
    // 23 traces are deleted in writes of 10, 10 and 3, so other writers get a turn in between.
    for (std::size_t first = 0; first < traces.size(); first += kMaxDeleted)
        databases.Main().Write([&](storage::Connection& connection) {
            for (std::size_t at = first; at < std::min(first + kMaxDeleted, traces.size()); ++at)
                DeleteTrace(connection, traces[at]);
        });
}

}  // namespace agents
