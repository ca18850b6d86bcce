#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agents/mcp/external_mcp_files.h"
#include "base/reason.h"
#include "base/workers.h"
#include "state/broadcast.h"

namespace accounts {
class Projects;
}
namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}

namespace agents {

class SharedMcpServers;
class ToolContext;

// Talks to the external MCP servers of projects, wherever they run.
class ExternalMcps {
public:
    struct Services {
        const config::CmdFlag& settings;
        ExternalMcpFiles& files;
        LocalMcpServers& local;
        SharedMcpServers& shared;
        http::Client& client;
        accounts::Projects& projects;
        state::Broadcast& broadcast;
    };
    explicit ExternalMcps(const Services& services);

    struct Probe {
        std::vector<MCPToolDef> tools;
        std::optional<std::string> error;  // why the server can't be used
        base::Reason reason;               // the same for pages
    };
    // Asks a server for its tools, and keeps the outcome. Nothing when the project has no such server.
    std::optional<Probe> Refresh(const std::string& project, const std::string& id);

    // Calls a tool for an agent. `arguments` is an object or null. Throws Error, also where the server leads back to
    // this one, whose workflows agents start in another way.
    std::string Call(const ToolContext& agent, const McpUser& user, const McpServerConfig& server,
                     const std::string& tool, json::Value arguments);

private:
    void EndUnused(const std::string& project);
    std::string AskerOf(const ToolContext& agent);
    std::vector<MCPToolDef> AskForTools(const std::string& project, const McpServerConfig& server);

    const Services services_;
    const base::PeriodicTask watching_;
    base::Workers workers_;
    const state::Subscription changes_;
};

}  // namespace agents
