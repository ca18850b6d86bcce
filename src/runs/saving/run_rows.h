#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "runs/live/run.h"
#include "runs/records/app_inst.h"
#include "runs/records/run_signal.h"
#include "storage/database.h"
#include "workflows/definitions.h"

// The rows of single runs, in their project's database. `Changes` writes them.
namespace runs {

std::optional<Execution> ReadExecution(storage::Connection& connection, const std::string& project,
                                       const std::string& uid);
// Loads the run from its rows. Open instances are as they were stored; nothing runs yet.
RunPtr ReadRun(storage::Connection& connection, Execution execution, workflows::Definitions& definitions);
std::optional<AppInst> ReadInstance(storage::Connection& connection, const InstanceKey& key);
// The link to the run that this instance has started.
std::optional<SubExecution> ReadLink(storage::Connection& connection, const InstanceKey& parent);

// The results of those among a project's runs that have ended, were told to stop, or have answered and go on.
std::vector<Result> ReadResults(storage::Connection& connection, const std::string& project,
                                std::span<const std::string> uids);

// The newest instance with this token, in whichever database.
std::optional<InstanceKey> FindWaiting(storage::Databases& databases, const std::string& token);

// Marks a run that can't be loaded as failed, directly in its rows. False when it has none, or had ended.
bool FailRows(storage::Connection& connection, const std::string& project, const std::string& uid,
              const std::string& reason);

}  // namespace runs
