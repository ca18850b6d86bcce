#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "agents/traces/trace_filter.h"
#include "storage/database.h"

namespace agents {

struct TraceFigures;

// The traces of one conversation, or of one run of a workflow.
struct AgentTraceSessionItem {
    std::string key;  // "session:..." or "execution:..."
    std::string sessionId;
    std::string executionUid;
    std::string title;
    std::string agentUid;
    std::string agentName;
    std::string source;
    std::string sourceUid;
    std::string workflowName;
    std::string nodeName;
    std::int64_t runs = 0;
    std::int64_t errors = 0;
    std::int64_t tokens = 0;
    base::Time lastStartedAt;
};
BOOST_DESCRIBE_STRUCT(AgentTraceSessionItem, (),
                      (key, sessionId, executionUid, title, agentUid, agentName, source, sourceUid, workflowName,
                       nodeName, runs, errors, tokens, lastStartedAt))

// What agents have done, for whoever looks through it. Runs write it through a TraceRecorder.
class AgentTraces {
public:
    explicit AgentTraces(storage::Databases& databases) : databases_(databases) {}

    // The newest come first.
    accounts::Page<AgentTrace> ListAgentTraces(const AgentTraceFilter& filter);
    accounts::Page<AgentTraceSessionItem> ListAgentTraceSessions(const AgentTraceFilter& filter);
    TraceFigures CountTraces(const AgentTraceFilter& filter);
    // At most 500, the newest first.
    std::vector<AgentTrace> ListAgentTracesBySession(const std::string& session, const std::string& project);
    // The newest 500, the oldest first: of one node unless `node` is "".
    std::vector<AgentTrace> ListAgentTracesByExecution(const std::string& execution, const std::string& node,
                                                       const std::string& project);
    // Runs without traces are missing.
    std::map<std::string, std::int64_t> CountAgentTracesByExecutions(const std::string& project,
                                                                     const std::vector<std::string>& executions);

    std::optional<AgentTrace> GetAgentTraceByUid(const std::string& uid, const std::string& project);
    std::vector<AgentTraceSpan> ListAgentTraceSpans(const std::string& trace);
    std::vector<std::string> ListAgentTraceLLMSpanUids(const std::string& trace);
    std::optional<AgentTraceLLMCall> GetAgentTraceLLMCallBySpan(const std::string& span);

    // Takes missing prompts from the conversations, and changes nothing that is stored.
    void FillDerivedTracePrompts(std::vector<AgentTrace>& traces);
    // By the uids of the sessions: all, or only those of one user.
    std::map<std::string, std::string> GetAgentSessionTitles(const std::vector<std::string>& sessions,
                                                             const std::string& user);

    void DeleteAgentTraceCascade(const std::string& uid);

private:
    storage::Databases& databases_;
};

}  // namespace agents
