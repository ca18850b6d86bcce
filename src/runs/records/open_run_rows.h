#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/time.h"
#include "runs/records/open_run.h"
#include "runs/records/run_signal.h"
#include "storage/connection.h"

// The statements on `open_run` and `run_signal`, but for those of a save (changes.cpp). Every transaction that concerns
// an open run locks its row here first; so they take turns, and what one reads after that is current.
namespace runs {

// Both false when there is no such row.
bool LockOpenRun(storage::Connection& connection, const std::string& uid);
bool LockOwned(storage::Connection& connection, const std::string& uid, std::int64_t owner);

// Stores the signal and makes the run due. Returns the run's row, or nothing when the project has no such open run.
std::optional<OpenRun> InsertSignal(storage::Connection& connection, RunSignal signal);
// In their order.
std::vector<RunSignal> ReadSignals(storage::Connection& connection, const std::string& uid);

// The workflow's other open runs. Of two transactions that ask at once, the second sees the run of the first.
std::int64_t CountOtherRuns(storage::Connection& connection, std::int64_t workflow_id, const std::string& uid);

// Takes a run that has no owner, without waiting for anybody. Returns its row, in which `signals` counts only those
// that were applied.
std::optional<OpenRun> Claim(storage::Connection& connection, const std::string& uid, std::int64_t member);
// Gives up ownership, so that any process can claim the run when it is due; unless it has changed since `known` was
// read.
void Release(storage::Connection& connection, const OpenRun& known, std::int64_t due);
// Makes all runs of a member due. `has_vanished` counts against each of them.
std::int64_t FreeRunsOf(storage::Connection& connection, std::int64_t member, bool has_vanished);
// False when it has changed since `known` was read.
bool DeleteOpenRun(storage::Connection& connection, const OpenRun& known);

// Call when the machine's clock may have been set back: runs that wait without an owner are due no later for that.
void CorrectDueTimes(storage::Connection& connection);

std::vector<std::int64_t> ReadOwners(storage::Connection& connection);
// Runs without an owner that have work by then, the oldest first.
std::vector<OpenRun> ReadDue(storage::Connection& connection, base::Time moment, bool needs_slot, int limit);
// Of those that wait for a slot, the oldest of each project.
std::vector<OpenRun> ReadDueOfEachProject(storage::Connection& connection, base::Time moment);

}  // namespace runs
