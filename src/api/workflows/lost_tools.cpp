/*
 * Tells the person who saves a workflow which of its tools have gone while agents still use them.
 * The tools are read with ToolsOf before the save and handed to AddTo after it, which reads them
 * again and compares by id.
 */
#include "api/workflows/lost_tools.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/cards/agent_cards.h"
#include "api/frame/caller.h"
#include "workflows/bindings/mcp_servers.h"
#include "workflows/relations.h"

namespace api {

std::vector<workflows::MCPTool> LostTools::ToolsOf(std::int64_t workflow_id) {
    auto server = servers_.GetServer(workflow_id);
    return server ? std::move(server->tools) : std::vector<workflows::MCPTool>();
}

void LostTools::AddTo(json::Object& answer, const Caller& caller, std::int64_t workflow_id,
                      const std::vector<workflows::MCPTool>& before) {
    if (before.empty()) return;
    json::Array lost;
    const std::vector<workflows::MCPTool> now = ToolsOf(workflow_id);
    for (const workflows::MCPTool& tool : before) {
        // With ids 1 and 2 before and 2 and 3 now, only 1 is looked into; new tools don't matter
        // here.
        if (std::ranges::find(now, tool.id, &workflows::MCPTool::id) != now.end()) continue;
        if (const auto agents = AgentsWith(caller, tool.id); !agents.empty())
            lost.push_back({{"name", tool.name}, {"agents", json::ToValue(agents)}});
    }
    if (!lost.empty()) answer.emplace("lostTools", std::move(lost));
}

std::vector<std::string> LostTools::AgentsWith(const Caller& caller, std::int64_t tool) {
    std::vector<std::string> names;
    // Another person's card carries its owner, as in "Helper (u7)".
    for (const agents::AgentCard& card : cards_.GetAgentsWithTool(caller.project, tool))
        names.push_back(card.userId == caller.user ? card.name : fmt::format("{} ({})", card.name, card.userId));
    for (const auto& [workflow, node] : workflows::GetNodesWithTool(databases_, types_, caller.project, tool))
        names.push_back(fmt::format("{} › {}", workflow, node));
    return names;
}

}  // namespace api
