#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "config/catalogues.h"
#include "workflows/binding.h"
#include "workflows/bindings/mcp.h"

namespace workflows {

struct McpServer {
    MCP about;
    std::vector<MCPTool> tools;
};

// The workflows that agents use as servers of tools. A tool is a "mcp-tool" node right behind the "mcp-trigger" node;
// servers and tools follow every save.
class McpServers final : public Binding {
public:
    McpServers(storage::Databases& databases, const config::Catalogues& texts) : databases_(databases), texts_(texts) {}

    std::optional<McpServer> GetServer(std::int64_t workflow_id);
    // Those of the project's enabled workflows, the newest workflow first.
    std::vector<McpServer> GetMCPListByCreator(std::string_view project);

    // For agents that may use only some tools. All of them look at enabled workflows alone.
    // The servers of these tools, with these tools.
    std::vector<McpServer> GetMCPToolsWithCheck(std::string_view project, const std::vector<std::int64_t>& tools);
    // Throws Error when one of the tools isn't the project's. Those that are gone don't count.
    void IsMCPToolValid(std::string_view project, const std::vector<std::int64_t>& tools);
    // The project's server with this trigger token, or of the workflow with this id.
    std::optional<MCP> FindServer(std::string_view project, std::string_view reference);

    void Check(Change& change) override;
    void Write(storage::Connection& connection, const Change& change) override;

private:
    storage::Databases& databases_;
    const config::Catalogues& texts_;
};

// The tools as the protocol describes them to agents. One whose schema can't be read is left out.
json::Array GetMcpTools(const std::vector<MCPTool>& tools);
// The arguments without which the tool can't do what it is for, as agents are told.
std::vector<std::string> RequiredArguments(const MCPTool& tool);

}  // namespace workflows
