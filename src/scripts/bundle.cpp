/*
 * Builds the script services from the databases, locks and settings they need.
 */
#include "scripts/bundle.h"

#include "scripts/daemon_runs.h"
#include "scripts/go_plugins.h"
#include "scripts/runner.h"
#include "state/bundle.h"

namespace scripts {

// Members are made in the order of their declaration, so runner exists before goPlugins takes it.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, const config::CmdFlag& settings,
               const std::filesystem::path& folder, const std::vector<std::filesystem::path>& secret_files)
    : runner(services_.Make<Runner>(databases, settings, folder, secret_files)),
      daemonRuns(services_.Make<DaemonRuns>(databases, *state.locks)),
      goPlugins(services_.Make<GoPlugins>(runner, *state.locks)) {}

}  // namespace scripts
