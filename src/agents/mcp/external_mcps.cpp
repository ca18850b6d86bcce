/*
 * Probes the external MCP servers of projects, calls their tools for agents, and ends local
 * programs that are no longer wanted. Local servers are reached through the shared or local
 * services, others over a new HTTP connection that is initialized before use. Refresh asks for the
 * tools and stores the outcome in the project's files, whose change is broadcast; that broadcast
 * and a periodic task both lead to EndUnused.
 */
#include "agents/mcp/external_mcps.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/projects/projects.h"
#include "agents/loop/tool_context.h"
#include "agents/mcp/http_connection.h"
#include "agents/mcp/shared_servers.h"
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

// The subscription is the class's last member, so it is built after the workers to which its
// callback posts, and destroyed before them.
ExternalMcps::ExternalMcps(const Services& services)
    : services_(services),
      watching_("watch external MCP servers", kWatchInterval,
                [this](const std::stop_token&) {
                    for (const std::string& project : services_.local.Projects()) EndUnused(project);
                }),
      workers_("changed MCP servers", 1),
      changes_(services.broadcast.Subscribe(ExternalMcpFiles::kChannel, [this](const std::string& project) {
          // Posted, so that the notifying thread doesn't wait for the project's file lock.
          workers_.Post([this, project] {
              if (std::ranges::count(services_.local.Projects(), project) > 0) EndUnused(project);
          });
      })) {}

// Other processes, people and agents change the files, too, and projects are deleted.
void ExternalMcps::EndUnused(const std::string& project) try {
    // The list is thrown away: reading is what releases the sessions. A deleted project takes the
    // other branch, because reading it would write a new mcp.json.
    if (services_.projects.GetProjectByUuid(project)) services_.files.ListExternalMCPFile(project);
    else services_.local.ReleaseUnusedStdioSessions(project, {});
} catch (const base::Error& error) {
    base::log::Warning("[mcp] the servers of project {} can't be read: {}", project, error.what());
}

std::vector<MCPToolDef> ExternalMcps::AskForTools(const std::string& project, const McpServerConfig& server) {
    std::vector<MCPToolDef> tools;
    const auto ask = [&](McpConnection& connection) { tools = ListTools(connection); };
    if (!server.IsLocal()) {
        HttpMcpConnection connection(services_.client, {server.url, server.token}, kHttpProbeLimit, {});
        Initialize(connection);
        ask(connection);
    } else if (server.enabled) {
        tools = services_.shared.ListTools({project}, server.Spec(), kLocalProbeLimit);
    } else {
        // A disabled server isn't among those that Release keeps, so it is probed through UseOnce
        // instead of the shared sessions.
        services_.local.UseOnce({project}, server.Spec(), {kLocalProbeLimit}, ask);
    }
    return tools;
}

std::optional<ExternalMcps::Probe> ExternalMcps::Refresh(const std::string& project, const std::string& id) {
    const auto found = services_.files.FindById(project, id);
    if (!found) return std::nullopt;
    Probe probe;
    try {
        // Thrown here so that an unusable entry is reported and saved like a server that can't be
        // reached.
        if (found->unusable) throw base::Failure(*found->unusable);
        probe.tools = AskForTools(project, found->server);
    } catch (const base::Error& error) {
        probe.error = error.what();
        probe.reason = base::WholeReasonOf(error);
        // An error from another process comes without one.
        if (probe.reason.page.empty())
            probe.reason = base::OnPages("external_servers.failed").With("cause", error.what());
    }
    if (!probe.error) {
        // An error in saving a success reaches the caller, while below it is only logged, so that
        // the reason for the failed probe isn't lost.
        services_.files.SaveExternalMCPProbe(project, id, probe.tools);
        return probe;
    }
    try {
        services_.files.SaveExternalMCPProbe(project, id, std::nullopt);
    } catch (const base::Error& error) {
        base::log::Warning("[mcp] the state of {} can't be saved: {}", id, error.what());
    }
    return probe;
}

// Nobody for a workflow that goes on though its project's owner may not sign in any more.
std::string ExternalMcps::AskerOf(const ToolContext& agent) {
    const bool is_person = agent.node.executionUid.empty();
    return is_person || services_.projects.GetActiveMember(agent.project, agent.user) ? agent.user : "";
}

std::string ExternalMcps::Call(const ToolContext& agent, const McpUser& user, const McpServerConfig& server,
                               const std::string& tool, json::Value arguments) {
    if (server.IsLocal()) {
        // Only the local way turns null arguments into {}; over HTTP they are handed on as they
        // are.
        if (arguments.is_null()) arguments = json::Object();
        return services_.shared.CallTool(user, server.Spec(), tool, std::move(arguments),
                                         {.time = kCallLimit, .stop = agent.stop, .asker = AskerOf(agent)});
    }
    const auto check = [this](const std::string& url) {
        if (http::PathOnThisServer(services_.settings, url))
            base::ThrowInternal("it redirects to the server on which you work, whose own address has to be used");
    };
    HttpMcpConnection connection(services_.client, {server.url, server.token, check}, kCallLimit, agent.stop);
    Initialize(connection);
    return CallTool(connection, tool, std::move(arguments));
}

}  // namespace agents
