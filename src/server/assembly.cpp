/*
 * Builds the server's parts, wires them together, and starts and stops them. Parts get references
 * to those built before them, so the order of construction decides what each can use. The
 * constructor ends by registering the kinds of nodes and handing the engine to the runs. Start
 * then sets the jobs going, and the destructor stops them by hand before the members are
 * destroyed.
 */
#include "server/assembly.h"

#include "accounts/data_owners.h"
#include "nodes/nodes.h"
#include "runs/runs.h"
#include "server/shared_state.h"

namespace server {

using namespace std::chrono_literals;

// WithShards runs while `accounts` is built: it needs the cache in `state`, and the parts from
// `accounts` on get databases that have their shards. The order of the members in the class, not
// that of this list, decides when each is built.
Assembly::Assembly(const config::CmdFlag& settings, std::unique_ptr<storage::Databases> opened,
                   const std::filesystem::path& folder, const std::vector<std::filesystem::path>& secret_files)
    : databases(WithSchema(std::move(opened), settings)),
      state(MakeState(settings, *databases, folder)),
      accounts(WithShards(*databases, *state->cache, settings, folder), *state, settings),
      upgrade(*databases, accounts, client, catalogues, settings, folder),
      scripts(*databases, *state, settings, folder, secret_files),
      workflows(*databases, *state, accounts, client, catalogues, settings),
      runs(*databases, *state, accounts, workflows, client, settings, folder),
      triggers(*databases, *state, accounts, scripts, workflows, runs, catalogues, settings),
      workspace(*databases, *state, accounts, scripts, workflows, runs, client, catalogues, settings, folder),
      ai(*databases, *state, accounts, scripts, workflows, workspace, client, settings),
      agents(*databases, *state, accounts, scripts, workflows, workspace, ai, client, catalogues, settings, folder),
      chat(*databases, *state, accounts, scripts, workflows, runs, workspace, ai, agents, client, catalogues, settings,
           folder),
      factory(workflows.types, settings.isCloudQuenriftHost),
      engine(runs, factory, accounts.envVars, *state->locks, agents.ending.get_token(), settings),
      settings_(settings),
      project_rows_(*databases) {
    accounts.dataOwners.Add(project_rows_);
    nodes::AddNodes(factory, {.settings = settings,
                              .catalogues = catalogues,
                              .client = client,
                              .cache = *state->cache,
                              .accounts = accounts,
                              .scripts = scripts,
                              .workflows = workflows,
                              .runs = runs,
                              .workspace = workspace,
                              .ai = ai,
                              .agents = agents,
                              .chat = chat});
    // `engine` is built from `runs`, so `runs` can learn of it only afterwards.
    runs.owned.SetDriver(engine);
}

void Assembly::Start() {
    accounts.Start();
    upgrade.StartChecking(*state->locks);
    runs.Start();
    triggers.Start();
    workspace.Start();
    agents.Start(workflows.types);
    chat.Start();
    // The constructor has added `project_rows_` to the owners by now, so the first round covers
    // it.
    if (settings_.HasSchedulingRole())
        forgetting_.emplace(*state->locks, "ForgetProjects", 10s,
                            [this](const std::stop_token& stop) { accounts.dataOwners.ForgetProjects(stop); });
}

// Jobs may start runs, so they end before the engine does.
Assembly::~Assembly() {
    // The job calls into `accounts`, so it ends before that is stopped.
    forgetting_.reset();
    upgrade.Stop();
    agents.Stop();  // ahead of all else with which nodes work: the engine listens to it
    chat.Stop();
    workspace.Stop();
    triggers.Stop();
    runs.Stop();
    accounts.Stop();
}

}  // namespace server
