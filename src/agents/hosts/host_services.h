#pragma once

#include <memory>

#include "agents/hosts/web_chat_config.h"
#include "agents/loop/agent.h"
#include "agents/tracing/trace_recorder.h"

namespace accounts {
class MembersAtWork;
class Projects;
}  // namespace accounts
namespace ai {
class Completions;
}
namespace config {
struct CmdFlag;
}

namespace agents {

class AgentCards;
class AgentMessages;
class AgentSessions;
class SessionRuns;
class WebProfiles;
class WorkPlaces;

// What every place needs in which agents work: the chat, workflows, schedules, and the tools that are agents
// themselves.
struct HostServices {
    const config::CmdFlag& settings;
    const Tools& tools;
    AgentCards& cards;
    AgentSessions& sessions;
    AgentMessages& messages;
    SessionRuns& runs;
    accounts::Projects& projects;
    accounts::MembersAtWork& membersAtWork;
    WebProfiles& profiles;
    const WorkPlaces& places;
    ai::Completions& completions;
    TraceRecorder::Services traces;

    // Null when runs aren't traced, or the trace can't be stored.
    std::unique_ptr<TraceRecorder> Trace(const WebChatConfig& config, const std::string& prompt) const;
};

struct WorkPlace;

// Runs the agent for as long as its person may have it at work, which is looked up before each step. Every host runs
// its agents by this.
RunResult RunAgent(const HostServices& services, const WebChatConfig& config, Agent agent, Messages messages,
                   const std::stop_token& stop);

// What the tools of a run are told.
ToolContext ContextFor(const WebChatConfig& config, const WorkPlace& place, const std::stop_token& stop);
// What its model is asked.
ai::Request RequestFor(const WebChatConfig& config, const Messages& messages, const std::vector<ai::ToolSchema>& tools);

}  // namespace agents
