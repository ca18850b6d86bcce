#include "workspace/bundle.h"

#include "base/workers.h"
#include "config/settings.h"
#include "state/bundle.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"
#include "workspace/snippet_uses.h"
#include "workspace/snippets.h"

namespace workspace {

using namespace std::chrono_literals;

Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts&, workflows::Bundle& workflows,
               runs::Bundle&, const config::CmdFlag& settings, const std::filesystem::path& folder)
    : snippetUses(services_.Make<SnippetUses>(databases)),
      snippets(services_.Make<Snippets>(databases, *state.locks, snippetUses, folder)),
      settings_(settings) {
    workflows.saver.Bind(snippetUses);
}

void Bundle::Start() {
    if (!settings_.HasSchedulingRole()) return;
    // No duty: each process has a folder of its own into which people may drop files.
    jobs_.Make<base::PeriodicTask>(
        "sync snippets", 60s, [this](std::stop_token) { snippets.SyncCodeSnippet(); },
        base::PeriodicTask::FirstRun::AtOnce);
}

}  // namespace workspace
