#include "agents/hosts/host_services.h"

#include <optional>
#include <utility>

#include "accounts/projects/projects.h"
#include "agents/places/work_places.h"
#include "base/log/log.h"
#include "config/settings.h"

namespace agents {
namespace {

// Who has left the project, or may not sign in any more, has no agent at work in it. A workflow goes on, and its agents
// with it: they work for whomever it works for by then.
class RightsCheck final : public Hook {
public:
    RightsCheck(accounts::Projects& projects, const WebChatConfig& config, ToolContext& context)
        : projects_(projects), config_(config), context_(context) {}

    bool ShouldStop(int) override {
        if (config_.author.empty()) {
            const auto member = projects_.GetActiveMember(config_.project, config_.user);
            // Somebody new may have the name by now.
            return !member || member->id != std::exchange(member_, member->id).value_or(member->id);
        }
        context_.user = projects_.WorksAs(config_.project, config_.author);
        return context_.user.empty();
    }

private:
    accounts::Projects& projects_;
    const WebChatConfig& config_;
    ToolContext& context_;
    std::optional<std::int64_t> member_;  // as whom the person was found first
};

Reach ReachOf(const WebChatConfig& config, const WorkPlace& place) {
    Reach reach;
    reach.workDir = place.workDir;
    reach.readDirs = place.readDirs;
    reach.sharedDir = place.sharedDir;
    reach.projectDir = place.projectDir;
    reach.closedFiles = place.closedFiles;
    reach.mayWrite = config.mayWrite;
    reach.staysInFolder = config.staysInFolder;
    reach.workflows = config.workflows;
    if (config.hasOnlyChosen) {
        reach.knowledges = config.knowledges;
        reach.mcp = {.ofWorkflows = config.mcpTools, .servers = config.selectedExternalMCPs};
    }
    return reach;
}

}  // namespace

RunResult RunAgent(const HostServices& services, const WebChatConfig& config, Agent agent, Messages messages,
                   const std::stop_token& stop) {
    RightsCheck check(services.projects, config, agent.context);
    agent.hooks.push_back(&check);
    return agent.Run(std::move(messages), stop);
}

std::unique_ptr<TraceRecorder> HostServices::Trace(const WebChatConfig& config, const std::string& prompt) const {
    if (!settings.agentTraceEnable) return nullptr;
    AgentTrace trace = config.origin;
    trace.sessionId = config.sessionUid;
    trace.agentUid = config.agentUid;
    trace.agentName = config.agentName;
    trace.prompt = prompt;
    trace.user = config.CardOwner();
    trace.project = config.project;
    trace.product = config.product;
    trace.model = config.model;
    try {
        return std::make_unique<TraceRecorder>(traces, std::move(trace));
    } catch (const base::Error& error) {
        base::log::Warning("[agent_trace] create trace: {} {}", error.what(), error.Cause());
        return nullptr;
    }
}

ToolContext ContextFor(const WebChatConfig& config, const WorkPlace& place, const std::stop_token& stop) {
    ToolContext context;
    context.project = config.project;
    context.user = config.user;
    context.executionUid = config.node.executionUid.empty() ? config.sessionUid : config.node.executionUid;
    context.node = config.node;
    context.sessionUid = config.sessionUid;
    context.product = config.product;
    context.model = config.model;
    context.temperature = config.temperature;
    context.apiKey = config.apiKey;
    context.stop = stop;
    context.reach = ReachOf(config, place);
    context.readsRuns = config.BuildsWorkflows();
    context.mayWrite = config.mayWrite;
    context.staysInFolder = config.staysInFolder && place.isInProject;
    return context;
}

}  // namespace agents
