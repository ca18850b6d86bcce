#pragma once

#include "agents/loop/tool.h"

namespace config {
struct CmdFlag;
}
namespace workflows {
class McpServers;
}

namespace agents {

class ExternalMcpFiles;
class ExternalMcps;
class ServerApi;

struct McpToolServices {
    const config::CmdFlag& settings;
    workflows::McpServers& workflows;  // that this server offers itself
    ExternalMcpFiles& files;
    ExternalMcps& external;
    ServerApi* const& api;  // null until the server answers requests
};

// "use_mcp_tool": calls a tool of any MCP server that the system prompt names.
Tool UseMcpTool(const McpToolServices& services);

}  // namespace agents
