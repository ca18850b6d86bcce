/*
 * Turns the settings of a chat or a workflow's node into what an agent runs with, and runs it.
 * ContextFor gives the tools their context, with ReachOf setting what they may touch, and
 * RequestFor fills the request to the model. RunAgent adds two hooks: one asks before further
 * steps whether the agent may still work, the other notes what the model has been told. Trace
 * gives a recorder, if there is to be one.
 */
#include "agents/hosts/host_services.h"

#include <algorithm>

#include "accounts/projects/members_at_work.h"
#include "accounts/projects/projects.h"
#include "agents/places/work_places.h"
#include "agents/sessions/outage.h"
#include "agents/tools/platform/seen_versions.h"
#include "base/log/log.h"
#include "config/settings.h"

namespace agents {
namespace {

// Who has left the project, or may not sign in any more, has no agent at work in it. That ends a command, too; no
// further step begins even before this process has heard of it. A workflow goes on, and its agents with it: they work
// for whomever it works for by then.
class RightsCheck final : public Hook {
public:
    RightsCheck(const HostServices& services, const WebChatConfig& config, ToolContext& context)
        : services_(services), config_(config), context_(context) {}

    // True ends the run. An error while asking decides nothing: the question is put again for as
    // long as Wait agrees, and after that the error goes on to the caller.
    bool ShouldStop(int) override {
        const Outage outage(context_.stop);
        for (;;) try {
                return HasLostRight();
            } catch (const base::Error& error) {
                // Somebody has stopped the run while the answer was failing. That is an ordinary
                // end, not an error.
                if (context_.stop.stop_requested()) return true;
                if (!outage.Wait(error)) throw;
            }
    }

private:
    bool HasLostRight() {
        // Without an author, the agent works for the person himself. The token is read after
        // CheckHere, so that a stop requested during the check counts at once.
        if (config_.author.empty()) {
            services_.membersAtWork.CheckHere(config_.user);
            return context_.stop.stop_requested();
        }
        // Asked anew each time, since a workflow may have passed to somebody else. context_ is the
        // agent's own, so its tools act for the new person from here on. An empty name means that
        // there is nobody left to work for, and the run ends.
        context_.user = services_.projects.WorksAs(config_.project, config_.author);
        return context_.user.empty();
    }

    const HostServices& services_;
    const WebChatConfig& config_;
    ToolContext& context_;
};

// Notes what the model has been told. It writes all calls of a turn before it reads the first answer, so that counts
// only once all of them have ended.
class Reading final : public Hook {
public:
    explicit Reading(SeenVersions& seen) : seen_(seen) {}
    void OnToolResult(const ToolCall&, const ToolResult& result) override { seen_.Note(result.observation); }

private:
    SeenVersions& seen_;
};

// Folders, or the only files of some skills.
std::vector<std::string> SkillsFor(const WebChatConfig& config, const WorkPlace& place) {
    std::vector<std::string> paths;
    // Without a choice, whole skill folders can be read, so nothing in them has to be looked at.
    if (!config.hasOnlyChosen) {
        for (const SkillFolder& folder : place.skillFolders) paths.push_back(folder.path);
        return paths;
    }
    if (config.skills.empty()) return paths;
    for (const Skill& skill : GetSkills(place.skillFolders)) {
        std::error_code gone;
        // Resolves links, and sets `gone` if the file isn't there any more; such a skill is left
        // out.
        const std::filesystem::path path = std::filesystem::canonical(skill.Place(), gone);
        // Judged by the resolved path: a chosen skill that is a link to somewhere outside of the
        // skill folders opens nothing there.
        const auto holds = [&](const SkillFolder& folder) { return base::IsWithin(folder.path, path); };
        if (!gone && skill.IsNamedIn(config.skills) && std::ranges::any_of(place.skillFolders, holds))
            paths.push_back(path);
    }
    return paths;
}

Reach ReachOf(const WebChatConfig& config, const WorkPlace& place) {
    Reach reach;
    reach.workDir = place.workDir;
    reach.readDirs = SkillsFor(config, place);
    reach.readDirs.insert(reach.readDirs.end(), place.readDirs.begin(), place.readDirs.end());
    reach.sharedDir = place.sharedDir;
    reach.projectDir = place.projectDir;
    reach.closedFiles = place.closedFiles;
    reach.mayWrite = config.mayWrite;
    reach.staysInFolder = config.staysInFolder;
    reach.workflows = config.workflows;
    // Without a choice, these fields keep their defaults.
    if (config.hasOnlyChosen) {
        reach.knowledges = config.knowledges;
        reach.mcp = {.ofWorkflows = config.mcpTools, .servers = config.selectedExternalMCPs};
    }
    return reach;
}

}  // namespace

// The agent is taken by value, because its hooks get pointers to locals of this call, which end
// with it. `check` also refers to agent.context, so the agent must not be moved once that is made.
// The context needs `seen` to be set, as ContextFor does.
RunResult RunAgent(const HostServices& services, const WebChatConfig& config, Agent agent, Messages messages,
                   const std::stop_token& stop) {
    RightsCheck check(services, config, agent.context);
    agent.hooks.push_back(&check);
    // What earlier runs have been told stands in the conversation.
    for (const ai::Message& message : messages) agent.context.seen->Note(message.content);
    Reading reading(*agent.context.seen);
    agent.hooks.push_back(&reading);
    return agent.Run(std::move(messages), stop);
}

// Gives null when tracing is off or the recorder can't be made. The latter is only logged, so that
// a run doesn't fail for want of its trace; callers have to expect null.
std::unique_ptr<TraceRecorder> HostServices::Trace(const WebChatConfig& config, const std::string& prompt) const {
    if (!settings.agentTraceEnable) return nullptr;
    // Starts from the origin, whose fields stay unless they are set below.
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
    context.lang = config.lang;
    context.address = config.address;
    context.timeZone = config.timeZone;
    // Outside of a workflow's execution, the session stands in for it.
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
    // Shared, so copies of this context note what was seen in the same place.
    context.seen = std::make_shared<SeenVersions>();
    return context;
}

ai::Request RequestFor(const WebChatConfig& config, const Messages& messages,
                       const std::vector<ai::ToolSchema>& tools) {
    // What the config calls the product is the provider here.
    return {.project = config.project,
            .provider = config.product,
            .model = config.model,
            .apiKey = config.apiKey,
            .messages = messages,
            .tools = tools,
            .temperature = config.temperature,
            .thinking = config.enableThinking};
}

}  // namespace agents
