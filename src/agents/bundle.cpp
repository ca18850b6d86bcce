/*
 * Builds the services of agents, connects them with those of the other bundles, and starts and
 * stops them. The constructor makes them in dependency order within one owner and keeps references
 * to them; its body then registers the tools and hands hooks to workflows, uploads and accounts.
 * Start prepares skills and stored cards before scheduled tasks may run. Stop goes the other way:
 * first no new work, then the end of the running work, and last the sessions that this work used.
 */
#include "agents/bundle.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "accounts/projects/members_at_work.h"
#include "agents/cards/agent_cards.h"
#include "agents/cards/card_tools.h"
#include "agents/deleted_users.h"
#include "agents/goal/goal_agents.h"
#include "agents/hosts/mcp_prompts.h"
#include "agents/hosts/task_runs.h"
#include "agents/hosts/web_chat.h"
#include "agents/hosts/web_profile.h"
#include "agents/mcp/external_mcps.h"
#include "agents/mcp/shared_servers.h"
#include "agents/places/node_folders.h"
#include "agents/places/work_places.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_folders.h"
#include "agents/sessions/session_runs.h"
#include "agents/sessions/session_titles.h"
#include "agents/skills/built_in_skills.h"
#include "agents/tools/builtin_tools.h"
#include "agents/tools/host_info.h"
#include "agents/tools/platform/platform_tools.h"
#include "agents/tools/use_mcp_tool.h"
#include "agents/traces/agent_traces.h"
#include "agents/traces/trace_maintenance.h"
#include "ai/bundle.h"
#include "base/log/log.h"
#include "base/workers.h"
#include "config/settings.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"
#include "state/bundle.h"
#include "state/membership.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"
#include "workspace/bundle.h"
#include "workspace/files/uploads.h"

namespace agents {
namespace {

// Given to the workers, of which an agent at work holds one thread for as long as it runs.
constexpr int kMaxRuns = 1000;

// In the instructions of an agent, or in a task that it does at certain times.
bool IsTold(storage::Databases& databases, const std::string& project, const std::string& name) {
    // The pattern goes together with the escape sign in both queries below; the two have to agree,
    // or a percent sign or underscore in a name would act as a wildcard.
    const std::string naming = storage::Containing(name);
    return databases.Main().Read([&](storage::Connection& connection) {
        // The comparison applies to the sum of both counts, so one mention in either table is
        // enough.
        return connection.Count<AgentCard>("where project_id=? and system_prompt like ? escape '!'", project, naming) +
                   connection.Count<AgentScheduledTask>("where project=? and task_prompt like ? escape '!'", project,
                                                        naming) >
               0;
    });
}

}  // namespace

// Members are initialised in the order of their declaration in the header, whatever the order
// here, so the two lists must stay alike. Each service takes references to those made before it:
// taskRuns, for one, needs workers, tasks and chats, and so comes last. Moving it up in the header
// would hand it references that are not yet bound. The owner is declared ahead of them all because
// each is made through it. A few, such as the shared MCP servers, are made in passing and have no
// member, but belong to the same owner.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               scripts::Bundle& scripts, workflows::Bundle& workflows, workspace::Bundle& workspace, ai::Bundle& ai,
               http::Client& client, const config::Catalogues& catalogues, const config::CmdFlag& settings,
               const std::filesystem::path& folder)
    : uids(services_.Make<base::UidGenerator>(state.membership->Self().nodeNumber)),
      cards(services_.Make<AgentCards>(databases, catalogues, uids)),
      sessions(services_.Make<AgentSessions>(databases, uids)),
      folders(services_.Make<SessionFolders>(databases, uids)),
      messages(services_.Make<AgentMessages>(databases, uids)),
      runs(services_.Make<SessionRuns>(*state.locks, *state.asks)),
      places(services_.Make<WorkPlaces>(folder, accounts.users, scripts.runner.ClosedFiles())),
      deletedUsers(services_.Make<DeletedUsers>(databases, sessions, runs, places)),
      cardTools(services_.Make<CardTools>(
          CardTools{.places = places, .knowledge = ai.knowledgeBases, .mcpServers = workflows.mcpServers})),
      goalAgents(services_.Make<GoalAgents>(databases, cards, places, catalogues, uids)),
      runtimes(services_.Make<ScriptRuntimes>(scripts.runner)),
      localMcpServers(services_.Make<LocalMcpServers>(scripts.runner, accounts.membersAtWork)),
      externalMcpFiles(
          services_.Make<ExternalMcpFiles>(folder / "space", workspace.files, localMcpServers, *state.broadcast)),
      externalMcps(services_.Make<ExternalMcps>(
          ExternalMcps::Services{.settings = settings,
                                 .files = externalMcpFiles,
                                 .local = localMcpServers,
                                 .shared = services_.Make<SharedMcpServers>(localMcpServers, *state.locks, *state.asks),
                                 .client = client,
                                 .projects = accounts.projects,
                                 .broadcast = *state.broadcast})),
      mcpPrompts(services_.Make<McpPrompts>(settings, catalogues, workflows.mcpServers, externalMcpFiles)),
      tools(services_.Make<Tools>()),
      profiles(services_.Make<WebProfiles>(WebProfiles::Services{.tools = tools,
                                                                 .languages = accounts.languages,
                                                                 .knowledge = ai.knowledgeBases,
                                                                 .runtimes = runtimes,
                                                                 .mcp = mcpPrompts})),
      traceWriter(services_.Make<TraceWriter>(databases)),
      traces(services_.Make<AgentTraces>(databases)),
      traceMaintenance(services_.Make<TraceMaintenance>(settings, databases, *state.locks, traces, folder)),
      hostServices(services_.Make<HostServices>(
          HostServices{.settings = settings,
                       .tools = tools,
                       .cards = cards,
                       .sessions = sessions,
                       .messages = messages,
                       .runs = runs,
                       .projects = accounts.projects,
                       .membersAtWork = accounts.membersAtWork,
                       .profiles = profiles,
                       .places = places,
                       .completions = ai.completions,
                       .traces = {.locks = *state.locks, .writer = traceWriter, .uids = uids}})),
      chats(services_.Make<WebChats>(hostServices)),
      titles(services_.Make<SessionTitles>(sessions, messages, ai.completions)),
      workers(services_.Make<base::Workers>("agents", kMaxRuns)),
      tasks(services_.Make<ScheduledTasks>(databases, uids)),
      taskRuns(services_.Make<TaskRuns>(TaskRuns::Services{.tasks = tasks,
                                                           .cards = cards,
                                                           .sessions = sessions,
                                                           .folders = folders,
                                                           .sessionRuns = runs,
                                                           .chats = chats,
                                                           .projects = accounts.projects,
                                                           .llmSettings = ai.llmSettings,
                                                           .membership = *state.membership,
                                                           .uids = uids,
                                                           .workers = workers})) {
    // While this body runs, api is still null; it is set after construction, so nothing here may
    // call through it.
    AddPlatformTools(tools, {.api = api, .keys = accounts.apiKeys, .settings = settings, .types = workflows.types});
    AddBuiltinTools(tools, {.runner = scripts.runner,
                            .files = workspace.files,
                            .locks = *state.locks,
                            .search = ai.webSearch,
                            .documents = ai.documents,
                            .knowledge = ai.knowledgeBases});
    // One tool serves both kinds of MCP servers, those made of workflows and the external ones,
    // and so needs the services of both.
    tools.Register(UseMcpTool({.settings = settings,
                               .workflows = workflows.mcpServers,
                               .files = externalMcpFiles,
                               .external = externalMcps,
                               .api = api}));
    // Nobody here needs the folders again, so they get no member; the owner keeps them for the
    // saver.
    workflows.saver.Bind(services_.Make<NodeFolders>(places));
    // Lets uploads ask about agents without knowing their tables. The closure holds the databases
    // by reference, so they must outlive each call of it.
    workspace.uploads.isToldToAgents = [&databases](const std::string& project, const std::string& name) {
        return IsTold(databases, project, name);
    };
    accounts.dataOwners.Add(deletedUsers);
    accounts.dataOwners.Add(traceMaintenance);
    // The runner belongs to another bundle, yet it is here that it is added to the owners of data.
    accounts.dataOwners.Add(scripts.runner);
}

// The order matters: skills and cards are put right before the tasks start, so that a scheduled
// agent does not begin with sub-agents that are gone. An error from laying out the skills is not
// caught here and ends the start.
void Bundle::Start(const workflows::NodeTypes& types) {
    LayBuiltInSkills(places.ServerFolder(), types);
    // Ahead of the first message, which would wait for it.
    workers.Post([this] { runtimes.DetectScriptRuntimes(); });
    // Stale references are no reason to stay down, so a base::Error only leaves a warning. If the
    // first call fails, the second is skipped as well, and both get another chance at the next
    // start.
    try {
        cards.NormalizeAgentComposition();
        sessions.ForgetDeletedTitles();
    } catch (const base::Error& error) {
        base::log::Warning("[agent composition] normalize failed: {} {}", error.what(), error.Cause());
    }
    // The tasks are started on every node, and told whether this one has the scheduling role.
    taskRuns.Start(hostServices.settings.HasSchedulingRole());
    traceMaintenance.Start();
}

void Bundle::Stop() {
    // Requested first, so that whoever watches this source learns of the end before the services
    // below close.
    ending.request_stop();
    // Scheduled runs use the workers, so their source has to dry up before the workers stop.
    taskRuns.Stop();
    traceMaintenance.Stop();
    // Has to precede the stop of the workers, which would otherwise wait for agents that nobody
    // told to finish.
    runs.StopAll();
    workers.Stop();
    // Comes last because agents may use these sessions until the workers have stopped.
    localMcpServers.CloseAllStdioSessions();
}

}  // namespace agents
