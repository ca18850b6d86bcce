#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "engine/factory.h"

// When joins start, and what they need to know of the branches of a run.
//
// A join that waits for all branches starts when none is on its way to it any more, at least one has arrived, and none
// has gone elsewhere. In a loop it does so once in each pass: a pass begins with an instance of the node at which the
// loop is entered, and what follows on it belongs to that pass (`runs::Instance::pass`). For each pass under way, and
// for the run around all loops, `runs::BranchCounts` has the number of instances from which the join can still be
// reached, so a step costs the same in the first pass and in the millionth.
//
// Outside loops, a join starts once in a run, and earlier if its kind says so (`Joins::MayStart`), which is asked each
// time that a branch has arrived or ended.
//
// The rows of the instances hold all of this: their pass, and with which node the run went on.
namespace engine {

// Queues what follows on an instance, in the same pass if its node is still part of that loop.
std::size_t QueueBehind(runs::Run& run, std::size_t number, int node, int gateway = -1);
int PassBehind(const runs::Run& run, std::size_t number, int node);

// The nodes with which a run went on from an instance that has ended; `kUnknown` for an id that names none.
std::span<const int> FollowersOf(const runs::Run& run, const runs::Instance& instance);

// Whether a join starts by `StartJoins`, and not with each branch that arrives.
bool WaitsForBranches(const runs::Run& run, int node, const Factory& factory);

// Counts the instances that were queued since the last call. Call it before one ends.
void CountBranches(runs::Run& run, const Factory& factory);
// Call when an instance has ended, and what follows on it is queued. Queues the joins that start now.
void StartJoins(runs::Run& run, std::size_t number, const Factory& factory, std::vector<std::size_t>& ready);
// The same for an instance that was cancelled, whose end starts none.
void CountCancelled(runs::Run& run, std::size_t number);

// For joins that decide themselves. A branch that was ended as a duplicate counts as one that went on.
bool HasGoneTo(const runs::Run& run, const runs::Instance& instance, int node);
bool HasOpenInstance(const runs::Run& run, int node);
// Whether a branch that is under way, such as the next pass of a loop, can still come to a node that has run.
bool MayRunAgain(const runs::Run& run, int node);

}  // namespace engine
