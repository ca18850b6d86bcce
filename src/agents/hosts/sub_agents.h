#pragma once

#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/hosts/host_services.h"
#include "agents/sessions/session_runs.h"
#include "agents/transcripts/sub_agent_step.h"

namespace agents {

// The agents that a run may call, each as a tool of its own. They see nothing of the conversation, and call no further
// ones.
struct SubAgents {
    const HostServices& services;
    const WebChatConfig& config;  // of the run that calls them
    std::stop_token stop;
    std::function<SessionRuns::StopCause()> whyStopped = {};  // of the run that calls them, where that is known
    TraceRecorder* trace = nullptr;
    std::function<void(const SubAgentStep&)> progress = {};  // on any thread

    // They refer to this object. Those that the run may not use are left out; `leave_out` is told their uids.
    std::vector<Tool> MakeTools(const std::function<void(const std::string& uid)>& leave_out = {}) const;

private:
    Tool MakeTool(const AgentCard& card) const;
    std::string Run(const AgentCard& card, const ToolContext& leader, const std::string& call_id,
                    const std::string& task) const;
    std::string_view WhyStopped() const;
    std::string AnswerOf(const RunResult& result) const;
};

}  // namespace agents
