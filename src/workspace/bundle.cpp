#include "workspace/bundle.h"

#include "base/log/log.h"
#include "base/workers.h"
#include "config/settings.h"
#include "state/bundle.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"
#include "workspace/data_tables/data_tables.h"
#include "workspace/snippet_uses.h"
#include "workspace/snippets.h"

namespace workspace {

using namespace std::chrono_literals;

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts&, workflows::Bundle& workflows,
               runs::Bundle&, const config::CmdFlag& settings, const std::filesystem::path& folder)
    : snippetUses(services_.Make<SnippetUses>(databases)),
      snippets(services_.Make<Snippets>(databases, *state.locks, snippetUses, folder)),
      dataTables(services_.Make<DataTables>(folder / "data_tables.db")),
      settings_(settings) {
    workflows.saver.Bind(snippetUses);
}

void Bundle::Start() {
    if (settings_.IsCluster())
        base::log::Warning("each process of a cluster has data tables of its own, in its file data_tables.db");
    if (!settings_.HasSchedulingRole()) return;
    // No duty: each process has a folder of its own into which people may drop files.
    jobs_.Make<base::PeriodicTask>(
        "sync snippets", 60s, [this](std::stop_token) { snippets.SyncCodeSnippet(); },
        base::PeriodicTask::FirstRun::AtOnce);
}

}  // namespace workspace
