#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agents/cards/agent_card.h"
#include "agents/loop/profile.h"
#include "agents/places/asker.h"
#include "agents/tracing/agent_trace.h"

namespace agents {

// All that one run of an agent is told, whoever hosts it. It doesn't change while the run lasts.
struct WebChatConfig : Asker {
    static constexpr int kMaxTurns = 1000;

    double temperature = 0.7;
    int maxTurns = kMaxTurns;
    CompactionSettings compaction;
    std::string systemMessage;
    std::string workDir;  // as the card says; "": the project's folder
    bool enableThinking = false;
    std::vector<std::string> images;  // that come with the user's message
    std::int64_t replaces = 0;        // the id of an earlier message whose place it takes, with all behind that
    std::int64_t lastSeen = 0;  // then the last message that the person has seen (AgentMessages::CheckUserMessage)
    std::vector<std::int64_t> mcpTools;
    std::vector<std::string> selectedExternalMCPs;
    std::vector<std::int64_t> knowledges;
    std::optional<std::vector<std::int64_t>> workflows;  // the only ones that it may run; nothing: any of the project
    std::vector<std::string> builtInTools;
    std::vector<std::string> skills;
    std::vector<std::string> subAgents;
    std::string agentUid;
    std::string agentName;
    AgentTrace origin;  // for the trace: from where the run was started

    // Whether it has the tools for workflows and their runs.
    bool BuildsWorkflows() const { return std::ranges::find(skills, "workflow") != skills.end(); }
};

// `sub_agents` are those that the agent may call. What people add to their default card is for their own talks with it:
// where a stranger has begun the run, it gives no tools of this server, MCP servers, knowledge bases or sub-agents.
WebChatConfig BuildWebChatConfig(Asker asker, std::vector<std::string> images, const AgentCard& card,
                                 std::vector<std::string> sub_agents);

}  // namespace agents
