#include "agents/mcp/external_mcps.h"

#include <fmt/format.h>

#include "accounts/projects/projects.h"
#include "agents/mcp/http_connection.h"
#include "base/log/log.h"
#include "http/client/own_server.h"

namespace agents {
namespace {

using namespace std::chrono_literals;

constexpr auto kCallLimit = 60s;
constexpr auto kLocalProbeLimit = 45s;
constexpr auto kHttpProbeLimit = 15s;  // of each request
constexpr auto kWatchInterval = 60s;

}  // namespace

ExternalMcps::ExternalMcps(const config::CmdFlag& settings, ExternalMcpFiles& files, LocalMcpServers& local,
                           http::Client& client, accounts::Projects& projects)
    : settings_(settings),
      files_(files),
      local_(local),
      client_(client),
      projects_(projects),
      watching_("watch external MCP servers", kWatchInterval, [this](const std::stop_token&) { EndUnused(); }) {}

// Other processes, people and agents change the files, too, and projects are deleted.
void ExternalMcps::EndUnused() {
    for (const std::string& project : local_.Projects()) {
        try {
            if (projects_.GetProjectByUuid(project)) files_.ListExternalMCPFile(project);
            else local_.ReleaseUnusedStdioSessions(project, {});
        } catch (const base::Error& error) {
            base::log::Warning("[mcp] the servers of project {} can't be read: {}", project, error.what());
        }
    }
}

std::vector<MCPToolDef> ExternalMcps::AskForTools(const std::string& project, const McpServerConfig& server) {
    std::vector<MCPToolDef> tools;
    const auto ask = [&](McpConnection& connection) { tools = ListTools(connection); };
    if (!server.IsLocal()) {
        HttpMcpConnection connection(client_, {server.url, server.token}, kHttpProbeLimit, {});
        Initialize(connection);
        ask(connection);
    } else if (server.enabled) {
        local_.Use({project}, server.Spec(), {kLocalProbeLimit}, ask);
    } else {
        local_.UseOnce({project}, server.Spec(), {kLocalProbeLimit}, ask);
    }
    return tools;
}

std::optional<ExternalMcps::Probe> ExternalMcps::Refresh(const std::string& project, const std::string& id) {
    const auto found = files_.FindById(project, id);
    if (!found) return std::nullopt;
    Probe probe;
    try {
        probe.tools = AskForTools(project, found->server);
    } catch (const base::Error& error) {
        probe.error = error.what();
        probe.reason = base::WholeReasonOf(error);
    }
    if (!probe.error) {
        files_.SaveExternalMCPProbe(project, id, probe.tools);
        return probe;
    }
    try {
        files_.SaveExternalMCPProbe(project, id, std::nullopt);
    } catch (const base::Error& error) {
        base::log::Warning("[mcp] the state of {} can't be saved: {}", id, error.what());
    }
    return probe;
}

std::string ExternalMcps::Call(const McpUser& user, const McpServerConfig& server, const std::string& tool,
                               json::Value arguments, const std::stop_token& stop) {
    if (server.IsLocal()) {
        if (arguments.is_null()) arguments = json::Object();
        std::string result;
        local_.Use(user, server.Spec(), {kCallLimit, stop},
                   [&](McpConnection& connection) { result = CallTool(connection, tool, arguments); });
        return result;
    }
    const auto check = [this](const std::string& url) {
        if (http::PathOnThisServer(settings_, url))
            base::ThrowInternal("it redirects to the server on which you work, whose own address has to be used");
    };
    HttpMcpConnection connection(client_, {server.url, server.token, check}, kCallLimit, stop);
    Initialize(connection);
    try {
        return CallTool(connection, tool, std::move(arguments));
    } catch (const McpRefusal& refusal) {
        return "error: " + refusal.Message();
    }
}

}  // namespace agents
