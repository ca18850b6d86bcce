#pragma once

#include <vector>

#include "engine/factory.h"
#include "engine/parameters/parameters.h"

namespace engine {

// Queues what follows on an instance that has ended without a failure of the run: its own next pass, the node of one
// outlet, or all its connections. The caller has locked the run. Joins that wait for branches start later
// (engine/joins.h).
void QueueSuccessors(runs::Run& run, std::size_t number, const Outcome& outcome, const Factory& factory,
                     accounts::EnvVars& environment, std::vector<std::size_t>& ready);

// Whether a node begins with the branch that comes to it now. Where several come together, it does so once.
bool MayBegin(const runs::Run& run, int node, const Factory& factory);

// The first branch of an event gateway to finish cancels the other branches.
void CancelOtherBranches(runs::Run& run, std::size_t number);

// Starts a node outside the usual order, with data of its own, at its next free index.
std::size_t QueueWithData(runs::Run& run, int node, std::string data, int pass = -1);

// The run will end as failed. Only the first reason is kept.
void FailRun(runs::Run& run, std::string reason);

}  // namespace engine
