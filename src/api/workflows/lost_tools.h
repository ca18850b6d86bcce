#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "workflows/bindings/mcp.h"

namespace agents {
class AgentCards;
}
namespace storage {
class Databases;
}
namespace workflows {
class McpServers;
class NodeTypes;
}  // namespace workflows

namespace api {

struct Caller;

// Agents choose tools of workflows one by one. A tool with another name is another tool.
class LostTools {
public:
    LostTools(storage::Databases& databases, const workflows::NodeTypes& types, workflows::McpServers& servers,
              agents::AgentCards& cards)
        : databases_(databases), types_(types), servers_(servers), cards_(cards) {}

    // What agents can choose of the workflow.
    std::vector<workflows::MCPTool> ToolsOf(std::int64_t workflow_id);

    // Adds to the answer to a save which of the tools `before` the workflow has no longer, with the agents that had
    // chosen them.
    void AddTo(json::Object& answer, const Caller& caller, std::int64_t workflow_id,
               const std::vector<workflows::MCPTool>& before);

private:
    std::vector<std::string> AgentsWith(const Caller& caller, std::int64_t tool);

    storage::Databases& databases_;
    const workflows::NodeTypes& types_;
    workflows::McpServers& servers_;
    agents::AgentCards& cards_;
};
}  // namespace api
