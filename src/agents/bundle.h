#pragma once

#include <filesystem>
#include <stop_token>

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace ai {
struct Bundle;
}
namespace base {
class UidGenerator;
class Workers;
}  // namespace base
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace scripts {
struct Bundle;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}
namespace workflows {
class NodeTypes;
struct Bundle;
}  // namespace workflows
namespace workspace {
struct Bundle;
}

namespace agents {

class AgentCards;
class AgentMessages;
class AgentSessions;
struct CardTools;
class BotChats;
class DeletedUsers;
class ExternalMcpFiles;
class ExternalMcps;
class GoalAgents;
class LocalMcpServers;
class McpPrompts;
class ScheduledTasks;
class AgentTraces;
class ScriptRuntimes;
class ServerApi;
class SessionFolders;
class SessionRuns;
class SessionTitles;
class TaskRuns;
class Tools;
class TraceMaintenance;
class TraceWriter;
class WebChats;
class WebProfiles;
class WorkPlaces;
struct HostServices;

// Agents: the cards that describe them, their tools, and the conversations in which they work.
struct Bundle {
private:
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, scripts::Bundle& scripts,
           workflows::Bundle& workflows, workspace::Bundle& workspace, ai::Bundle& ai, http::Client& client,
           const config::Catalogues& catalogues, const config::CmdFlag& settings, const std::filesystem::path& folder);

    // Lays out the skills that come with the program.
    void Start(const workflows::NodeTypes& types);
    // Stops the agents that are at work, and waits for all but those in workflows.
    void Stop();
    std::stop_source ending;  // requested then

    base::UidGenerator& uids;
    AgentCards& cards;
    AgentSessions& sessions;
    SessionFolders& folders;
    AgentMessages& messages;
    SessionRuns& runs;
    WorkPlaces& places;
    DeletedUsers& deletedUsers;
    const CardTools& cardTools;
    GoalAgents& goalAgents;
    ScriptRuntimes& runtimes;
    LocalMcpServers& localMcpServers;
    ExternalMcpFiles& externalMcpFiles;
    ExternalMcps& externalMcps;
    McpPrompts& mcpPrompts;
    Tools& tools;
    WebProfiles& profiles;
    TraceWriter& traceWriter;
    AgentTraces& traces;
    TraceMaintenance& traceMaintenance;
    const HostServices& hostServices;
    WebChats& chats;
    SessionTitles& titles;
    // Each agent at work holds one of these threads, and so none of those that answer requests.
    base::Workers& workers;
    ScheduledTasks& tasks;
    TaskRuns& taskRuns;
    // Set before the server answers requests, and for as long as agents work.
    ServerApi* api = nullptr;
    BotChats* botChats = nullptr;  // null: there are no chat platforms
};

}  // namespace agents
